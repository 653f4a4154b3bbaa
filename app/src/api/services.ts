/** The operation that says where the company finds the maker's services. */
import { setCloudSettings } from '../core/services/settings'
import { onBooks } from './engine'

export const services = {
  'cloud:settings': onBooks(setCloudSettings),
}
