import './receipts'
