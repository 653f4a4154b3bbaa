/** The operation that sets the address of the maker's services. */
import { setCloudSettings } from '../core/services/settings'
import { onBooks } from './engine'

export const services = {
  'cloud:settings': onBooks(setCloudSettings),
}
