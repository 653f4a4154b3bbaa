/** What other programs kept, brought into these books. */
import { actions, type Dialog } from '../frame'
import { qbImportForm } from './cutover-form'
import { iifImportForm } from './iif-form'

declare module '../screens' {
  interface Actions {
    /** Brings a whole company over from QuickBooks. */
    qbImportForm: Dialog
  }
}

actions.qbImportForm = qbImportForm
actions.iifImportForm = iifImportForm
