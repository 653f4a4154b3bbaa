/** The dialog that issues a key. Only right after that can the key be copied. */
import {
  api,
  booksComputer,
  button,
  checkField,
  copied,
  dateField,
  form,
  here,
  html,
  modal,
  note,
  optional,
  textField,
  today,
} from '../frame'

export async function issueKey(): Promise<void> {
  const scopes = (await api('api:scopes')).map(({ scope }) => ({ scope, box: checkField(scope) }))
  const name = textField('What it is for', '', { placeholder: 'The till' })
  const expiresOn = optional(dateField('Expires', null, { placeholder: 'optional, YYYY-MM-DD', earliest: today }))
  const issued = await form({
    title: 'Issue a key',
    body: html`<div class="row2">${name} ${expiresOn}</div>
      <h3>What it may do</h3>
      <div class="row2">${scopes.map(({ box }) => box)}</div>
      ${note(
        'A key never gets the capabilities that manage the company itself: it cannot restore a backup over the books, add a person, or issue another key. Give it the least it needs. It is a key to these books and it is yours to revoke.',
      )}`,
    yes: 'Issue it',
    no: 'Back',
    async submit() {
      const chosen = scopes.filter(({ box }) => box.value).map(({ scope }) => scope)
      if (!chosen.length) throw new Error('Pick at least one thing it may do.')
      return api('api:issue', { name: name.value, scopes: chosen, expiresOn: expiresOn.value })
    },
    done: 'Key issued.',
  })
  if (issued) await showKey(issued.token)
}
issueKey.comesTo = 'api:issue' as const

function showKey(token: string): Promise<void> {
  const key = copied('The key', token)
  return modal(() => ({
    title: 'Copy it now',
    body: html`${key}
      ${note(
        html`<b>This is the only time it is shown.</b> It is stored as a hash, the same way a password is, so it cannot be read back out of the company file, or out of a backup of it. Lose it and issue another. It works on ${booksComputer()} only.`,
        'warn',
      )}`,
    leave: 'Done',
    buttons: button('Copy it', here(key.copy), 'primary'),
  }))
}
