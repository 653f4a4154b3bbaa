/**
 * Everything that a room's screens and dialogs are made of, behind one import. A room lives in a folder of its own and
 * joins by one line in rooms.ts.
 *
 * A screen registers its routine. It asks for all it shows each time it is drawn:
 *
 *     screens.journal = async () => {
 *       const page = newPage() // first of all, before anything is awaited
 *       const entries = await api('entries:list')
 *       page.draw(html`<section class="panel" id="entries"></section>`, html`<button class="btn primary" id="newEntry">New entry</button>`)
 *       onClick('#newEntry', entryForm)
 *       drawList(need('#entries'), {
 *         label: 'Journal entries',
 *         rows: entries,
 *         columns: [
 *           { head: 'Date', class: 'mono', cell: (entry) => entry.entry_date },
 *           { head: 'Memo', cell: (entry) => entry.memo },
 *           { head: 'Amount', class: 'n', cell: (entry) => money(entry.total) },
 *         ],
 *         open: (entry) => showEntry(entry.id),
 *       })
 *     }
 *
 * A dialog opens the one sheet. Enter presses its primary button, and a button at work takes no second press:
 *
 *     actions.newCustomer = () => {
 *       modal(
 *         'New customer',
 *         html`${field('Name', textInput('cuName'))} ${field('Opening balance', amountInput('cuOpening'))}`,
 *         html`<button class="btn" data-close>Cancel</button><button class="btn primary" id="cuSave">Add customer</button>`,
 *       )
 *       onClick('#cuSave', async () => {
 *         await run('customers:create', { name: value('#cuName'), openingCents: centsOf('#cuOpening') })
 *         closeModal()
 *         toast('Added.')
 *         redraw()
 *       })
 *     }
 */

export * from '../core/html'
export * from './bridge'
export * from './combo'
export { setCompany } from './company'
export * from './dialog'
export * from './dom'
export * from './fields'
export * from './finish'
export * from './format'
export { type Icon, icon } from './icons'
export * from './labels'
export * from './lines'
export * from './list'
export { toast } from './notice'
export { newPage, redraw, show } from './page'
export * from './parts'
export * from './pieces'
export * from './question'
export * from './screens'
export * from './state'
