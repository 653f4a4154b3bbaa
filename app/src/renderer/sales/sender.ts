/** The sender's address stands on every invoice, so it is asked for once, where the first one is issued. */
import { api, editing, type Field, mayAsk, notesField } from '../frame'

export interface Sender {
  field: Field<string>
  save(): Promise<unknown>
}

/** Null where the company has an address, has issued an invoice without one, or has others who write it. */
export async function senderToAsk(): Promise<Sender | null> {
  if (!mayAsk('company:rename')) return null
  const [[issued], { address }] = await Promise.all([
    api('invoices:list', { status: 'issued', limit: 1 }),
    api('company:describe'),
  ])
  if (issued || address) return null
  const field = notesField('Your own address, for the top of your invoices')
  const edit = editing(() => ({ address: field.value }), { address: field })
  return {
    field,
    save: async () => edit.isChanged && edit.save((changes) => api('company:rename', changes)),
  }
}
