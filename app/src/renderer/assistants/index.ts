import './assistant-form'
