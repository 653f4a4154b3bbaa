/** A stand-in for the maker's service for bank feeds, with one bank. */
import { Refused, type Routes } from '../loopback'

export function bankRoutes() {
  const state = {
    /** Whether the person has signed in at the bank. */
    isSignedIn: false,
    banks: [] as { itemId: string; institution: string; connected: string }[],
    transactions: [] as object[],
    removed: ['gone'] as unknown[],
  }
  let connections = 0
  const knownBank = (itemId = '') => {
    const bank = state.banks.find((each) => each.itemId === itemId)
    if (!bank) throw new Refused(404, { error: 'That bank is not connected.' })
    return bank
  }
  const routes: Routes = {
    'POST /api/bank/link': () => ({ hostedUrl: 'https://secure.plaid.com/hl/1', linkToken: 'link-1' }),
    'POST /api/bank/session': ({ body }) =>
      state.isSignedIn && JSON.parse(body).linkToken === 'link-1'
        ? { done: true, publicToken: 'public-1' }
        : { done: false },
    'POST /api/bank/connect': ({ body }) => {
      if (JSON.parse(body).publicToken !== 'public-1') throw new Refused(400, { error: 'Sign in once more.' })
      const bank = { itemId: `item-${++connections}`, institution: 'Harbour Bank', connected: new Date().toISOString() }
      state.banks.push(bank)
      return bank
    },
    'GET /api/bank/list': () => ({ items: state.banks }),
    'GET /api/bank/accounts': ({ query }) => ({
      institution: knownBank(query.item).institution,
      accounts: [
        { id: 'acc-1', name: 'Business Current', mask: '4410', type: 'depository', subtype: 'checking' },
        { id: 'acc-2', name: 'Business Card', mask: '', type: 'credit', subtype: '' },
      ],
    }),
    'POST /api/bank/disconnect': ({ query }) => {
      state.banks.splice(state.banks.indexOf(knownBank(query.item)), 1)
      return { ok: true }
    },
    'GET /api/bank/sync': ({ query }) => {
      knownBank(query.item)
      return { transactions: state.transactions, removed: state.removed }
    },
  }
  return { state, routes }
}
