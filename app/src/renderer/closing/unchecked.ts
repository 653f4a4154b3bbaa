/** Warns of cards and bank accounts whose imported rows nobody has held against a statement through the day of closing. */
import type { Answer } from '../../api'
import { api, finding, type Markup, mayAsk, opens } from '../frame'
import { reconcileAccount } from './reconcile'
import { unfinishedList } from './unfinished'

/** Leaves out the accounts that the checklist names already. */
export async function unchecked({ through, warnings }: Answer<'close:checklist'>): Promise<Markup[]> {
  const named = warnings.find(({ key }) => key === 'unreconciled_accounts')?.items ?? []
  const accounts = mayAsk('recon:unchecked') ? await api('recon:unchecked', { through }) : []
  const items = accounts
    .filter(({ id }) => !named.some((item) => item.id === id))
    .map(({ id, code, name, reconciled }) => ({
      what: `${code} ${name}, ${reconciled ? `reconciled only to ${reconciled}` : 'never reconciled'}`,
      label: 'open reconcile',
      open: opens(reconcileAccount, id),
    }))
  return items.length
    ? [finding('medium', 'Imported rows were not checked against a statement', unfinishedList(items))]
    : []
}
