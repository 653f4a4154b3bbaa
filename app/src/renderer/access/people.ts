/** The people who share the books, as their owner sees them. */
import type { Answer } from '../../api'
import {
  actions,
  closeModal,
  field,
  html,
  type Markup,
  modal,
  need,
  note,
  onClick,
  ROLE_LIST,
  roleWord,
  run,
  select,
  textInput,
  value,
} from '../frame'

type Person = Answer<'users:list'>[number]

actions.peopleForm = () => peopleForm()

/** Lists everybody, under a word on what has just been done. */
async function peopleForm(done = ''): Promise<void> {
  const people = await run('users:list')
  const signedIn = new Set((await run('users:devices')).map(({ username }) => username))
  if (!people.length) return firstPersonForm()

  modal(
    'People',
    html`${done && note(done, 'ok')}
      <table aria-label="People">
        <thead><tr><th>Name</th><th>Role</th><th>Signed in</th><td></td></tr></thead>
        <tbody>${people.map((person) => personRow(person, signedIn.has(person.username)))}</tbody>
      </table>
      <h3>Add somebody</h3>
      <div class="row2">${usernameField()} ${field('Their name', textInput('pName'))}</div>
      <div class="row2">${passwordField()} ${field('Role', select('pRole', ROLE_LIST))}</div>
      <p class="small dim">Payroll is deliberately separate: nobody sees wages unless they are given the payroll role.</p>`,
    html`<button class="btn" data-close>Close</button><button class="btn primary" id="pAdd">Add</button>`,
  )
  onClick('#pAdd', async () => {
    await run('users:create', { ...newPerson(), role: value('#pRole') })
    await peopleForm('Added. They sign in on their own machine with that username and password.')
  })

  // With many people, the first field lies far below the word on what was done.
  if (done) need('#sheet .sheet-body').scrollTop = 0

  for (const person of people) {
    onClick(`#pPassword${person.id}`, () => passwordForm(person))
    onClick(`#pRole${person.id}`, () => roleForm(person))
    onClick(`#pSwitch${person.id}`, () => switchPerson(person))
  }
}

const nameOf = ({ display, username }: Person): string => display || username

function personRow(person: Person, isSignedIn: boolean): Markup {
  const { id, username, role, disabled } = person
  return html`<tr class="${disabled && 'people-off'}">
    <td><b>${nameOf(person)}</b><br><span class="small dim">${username}</span></td>
    <td>${roleWord(role)}${disabled && ' · off'}</td>
    <td>${isSignedIn && 'yes'}</td>
    <td class="acts">${
      role !== 'owner' &&
      html`<button class="btn sm" id="pPassword${id}">Password</button>
        <button class="btn sm" id="pRole${id}">Role</button>
        <button class="btn sm" id="pSwitch${id}">${disabled ? 'Switch on' : 'Switch off'}</button>`
    }</td>
  </tr>`
}

/** Whoever keeps the books alone begins to share them by adding themselves. */
function firstPersonForm(): void {
  modal(
    'People',
    html`<div class="narrow">
      <p>So far you keep these books alone, and nobody signs in. To share them, add yourself first: you will be their owner, and add everybody else.</p>
      ${usernameField()} ${field('Your name', textInput('pName'))}
      ${passwordField('At least 8 characters. Keep it safe: nobody else can change it for you.')}
    </div>`,
    html`<button class="btn" data-close>Cancel</button><button class="btn primary" id="pAdd">Add me</button>`,
  )
  onClick('#pAdd', async () => {
    await run('users:create', newPerson())
    closeModal()
    actions.askWhoIsThere?.()
  })
}

const usernameField = (): Markup =>
  field('Username', html`<input id="pUser" autocomplete="off" autocapitalize="none" spellcheck="false">`)

const passwordField = (hint?: string): Markup =>
  field('Password', html`<input id="pPass" type="password" autocomplete="new-password">`, hint)

/** As typed: blanks at the ends belong to a password. */
const typedPassword = (): string => need<HTMLInputElement>('#pPass').value

const newPerson = () => ({ username: value('#pUser'), display: value('#pName'), password: typedPassword() })

function passwordForm(person: Person): void {
  modal(
    `New password for ${nameOf(person)}`,
    html`<div class="narrow">${passwordField(
      'At least 8 characters. Any session they have open will end, which is the point of changing it.',
    )}</div>`,
    html`<button class="btn" data-close>Cancel</button><button class="btn primary" id="pChange">Change it</button>`,
  )
  onClick('#pChange', async () => {
    await run('users:setPassword', { id: person.id, password: typedPassword() })
    await peopleForm('Password changed. Any session they had open has ended.')
  })
}

function roleForm(person: Person): void {
  modal(
    `Role for ${nameOf(person)}`,
    html`<div class="narrow">${field('Role', select('pRole', ROLE_LIST, person.role))}</div>`,
    html`<button class="btn" data-close>Cancel</button><button class="btn primary" id="pChange">Change it</button>`,
  )
  onClick('#pChange', async () => {
    await run('users:setRole', { id: person.id, role: value('#pRole') })
    await peopleForm('Role changed.')
  })
}

async function switchPerson({ id, disabled }: Person): Promise<void> {
  await run('users:disable', { id, disabled: !disabled })
  await peopleForm(disabled ? 'Switched on.' : 'Switched off. Their sessions have ended.')
  need(`#pSwitch${id}`).focus()
}
