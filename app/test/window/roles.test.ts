import { expect } from 'vitest'
import { capabilitiesOf, may, ROLES, type RoleName } from '../../src/core/access/permissions'
import { SCREENS } from '../../src/renderer/screens'
import { type Program, test } from './program'
import { quiet } from './quiet'
import { trade } from './trading'

/** Works for whoever sits at the computer, and asks for nothing in the books. */
const FOR_ANYBODY = /^(host|app):|^users:(signIn|signOut)$/

test('nobody is shown what the table of rights keeps from them, on any screen', async ({ program }) => {
  const { ask, frame, press, sees } = program
  await program.createCompany()
  await trade(ask)
  await ask('users:create', { username: 'owner', password: 'harbour-1' })
  await ask('users:signIn', { username: 'owner', password: 'harbour-1' })
  const roles = Object.keys(ROLES) as RoleName[]
  for (const role of roles.slice(1)) await ask('users:create', { username: role, password: 'harbour-1', role })

  const wrong: string[] = []
  for (const role of roles) {
    await ask('users:signIn', { username: role, password: 'harbour-1' })
    // What another person had on their screen is gone before the page comes back.
    await frame.evaluate(() => document.body.replaceChildren())
    await press('F5')
    await sees('Needs you')
    for (const key of await screensOf(program)) {
      await frame.$eval(`[data-screen="${key}"]`, (entry) => (entry as HTMLElement).click())
      await frame.evaluate(quiet)
      const { offered, refused } = await frame.evaluate(read)
      const unfit = offered.filter(({ comesTo }) => comesTo === null || !isAllowed(role, comesTo))
      wrong.push(...unfit.map(({ words, comesTo }) => `${role}, ${key}: “${words}” comes to ${comesTo}`))
      if (refused) wrong.push(`${role}, ${key}: ${refused}`)
    }
  }
  expect(wrong).toEqual([])
}, 600_000)

const screensOf = ({ frame }: Program) =>
  frame.$$eval('[data-screen]', (entries) => entries.map((entry) => (entry as HTMLElement).dataset.screen ?? ''))

/** What a control comes to is an operation, or a screen by its area; nothing is what stays within the window. */
function isAllowed(role: RoleName, comesTo: string): boolean {
  const screen = SCREENS.find(({ key }) => key === comesTo)
  if (screen) return capabilitiesOf(role).has(`${screen.area}.read`)
  return !comesTo || FOR_ANYBODY.test(comesTo) || may({ role, disabled: false }, comesTo).ok
}

/** Runs in the page: what can be pressed on its screen and in the company menu, and what the person has been refused. */
function read() {
  const all = [...document.querySelectorAll<HTMLElement>('.main :is(button, .clickable), .menu-item:not([hidden])')]
  const offered = all
    .filter((control) => !control.closest(':disabled'))
    .map(({ innerText, dataset }) => ({ words: innerText.replace(/\s+/g, ' '), comesTo: dataset.comesTo ?? null }))
  const shown = `${document.querySelector<HTMLElement>('.main')?.innerText} ${document.querySelector('#toast:not([hidden])')?.textContent ?? ''}`
  return { offered, refused: /.*(This needs \w|just now|Something went wrong).*/.exec(shown)?.[0] }
}
