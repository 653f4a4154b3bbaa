import './connections'
