import './keys-and-webhooks'
