import './share-form'
