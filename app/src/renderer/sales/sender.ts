/** The sender's name and address stand on every invoice, so they are asked for once, where the first one is issued. */
import { api, editing, html, type Markup, mayAsk, nameCompany, notesField, read, textField } from '../frame'

export interface Sender {
  fields: Markup
  save(): Promise<void>
}

/** Null where the company has an address, has issued an invoice without one, or has others who write it. */
export async function senderToAsk(): Promise<Sender | null> {
  if (!mayAsk('company:rename')) return null
  const [[issued], { name, address }] = await Promise.all([
    api('invoices:list', { status: 'issued', limit: 1 }),
    api('company:describe'),
  ])
  if (issued || address) return null
  const typed = {
    // Until then, the company is called like its folder.
    name: textField('The name of your business, for the top of your invoices', name),
    address: notesField('Your own address'),
  }
  const edit = editing(() => read(typed), typed)
  return {
    fields: html`<div class="row2">${typed.name} ${typed.address}</div>`,
    async save() {
      if (!edit.isChanged) return
      await edit.save((changes) => api('company:rename', changes))
      nameCompany(await api('company:current'))
    },
  }
}
