/** The dialogs that import from other programs. */
import { actions, type Dialog } from '../frame'
import { qbImportForm } from './cutover-form'
import { iifImportForm } from './iif-form'

declare module '../screens' {
  interface Actions {
    /** Imports a whole company from QuickBooks. */
    qbImportForm: Dialog
  }
}

actions.qbImportForm = qbImportForm
actions.iifImportForm = iifImportForm
