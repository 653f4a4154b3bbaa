/** The dialog for the company's name, address and contact details on printed pages. */
import { actions, api, editing, emailField, form, html, nameCompany, notesField, read, textField } from '../frame'

actions.letterheadForm = letterheadForm

async function letterheadForm(): Promise<void> {
  const { name, address, email, phone } = await api('company:describe')
  const typed = {
    name: textField('Name of the company', name),
    address: notesField('Address', address),
    email: emailField('Email', email),
    phone: textField('Phone', phone),
  }
  const edit = editing(() => read(typed), typed)
  const isChanged = await form({
    title: 'Name and address',
    body: html`<p class="dim">This stands at the top of every invoice, quote, credit note and statement.</p>
      ${typed.name} ${typed.address}
      <div class="row2">${typed.email} ${typed.phone}</div>`,
    yes: 'Save',
    submit: () => edit.save((changes) => api('company:rename', changes)),
    done: 'Saved. The next page that you print says so.',
  })
  if (isChanged) nameCompany(await api('company:current'))
}
letterheadForm.comesTo = 'company:rename' as const
