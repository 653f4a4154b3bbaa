import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect } from 'vitest'
import { goesOnInCopy } from '../../src/core/access/operations'
import { capabilitiesOf, may, ROLES, type RoleName } from '../../src/core/access/permissions'
import { today } from '../../src/core/dates'
import { SCREENS } from '../../src/renderer/screens'
import { type Program, test } from './program'
import { quiet } from './quiet'
import { trade } from './trading'

/** Operations that need no rights, since they concern the computer and not the books. */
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
    // Empties the page, so that `sees` waits for the new one and does not find the last person's.
    await frame.evaluate(() => document.body.replaceChildren())
    await press('F5')
    await sees('Needs you')
    const unfit = await unfitOnScreens(program, (comesTo) => isAllowed(role, comesTo))
    wrong.push(...unfit.map((what) => `${role}, ${what}`))
  }
  expect(wrong).toEqual([])
}, 600_000)

test("nobody is shown what an accountant's copy does not take, on any screen", async ({ program }) => {
  const { ask, answers, home, press, sees } = program
  await program.createCompany()
  await trade(ask)
  answers.folder = join(home, 'Inbox')
  mkdirSync(answers.folder)
  await ask('accountant:export', { dividingDate: today() })
  await press('Control+O')
  await sees("Accountant's copy, through")
  const isTaken = (comesTo: string) =>
    SCREENS.some(({ key }) => key === comesTo) || !comesTo || FOR_ANYBODY.test(comesTo) || goesOnInCopy(comesTo)
  expect(await unfitOnScreens(program, isTaken)).toEqual([])
}, 600_000)

/** Visits every screen. Returns the controls whose operation is not `isFit`, and the refusals that are shown. */
async function unfitOnScreens(program: Program, isFit: (comesTo: string) => boolean): Promise<string[]> {
  const { frame } = program
  const wrong: string[] = []
  for (const key of await screensOf(program)) {
    await frame.$eval(`[data-screen="${key}"]`, (entry) => (entry as HTMLElement).click())
    await frame.evaluate(quiet)
    const { offered, refused } = await frame.evaluate(read)
    const unfit = offered.filter(({ comesTo }) => comesTo === null || !isFit(comesTo))
    wrong.push(...unfit.map(({ words, comesTo }) => `${key}: “${words}” comes to ${comesTo}`))
    if (refused) wrong.push(`${key}: ${refused}`)
  }
  return wrong
}

const screensOf = ({ frame }: Program) =>
  frame.$$eval('[data-screen]', (entries) => entries.map((entry) => (entry as HTMLElement).dataset.screen ?? ''))

/** Whether a role may use a control that leads to this operation or screen. '' stays within the window. */
function isAllowed(role: RoleName, comesTo: string): boolean {
  const screen = SCREENS.find(({ key }) => key === comesTo)
  if (screen) return capabilitiesOf(role).has(`${screen.area}.read`)
  return !comesTo || FOR_ANYBODY.test(comesTo) || may({ role, disabled: false }, comesTo).ok
}

/** Runs in the page. Lists the controls of the screen and the company menu, and finds a refusal that is shown. */
function read() {
  const all = [...document.querySelectorAll<HTMLElement>('.main :is(button, .clickable), .menu-item:not([hidden])')]
  const offered = all
    .filter((control) => !control.closest(':disabled'))
    .map(({ innerText, dataset }) => ({ words: innerText.replace(/\s+/g, ' '), comesTo: dataset.comesTo ?? null }))
  const shown = `${document.querySelector<HTMLElement>('.main')?.innerText} ${document.querySelector('#toast:not([hidden])')?.textContent ?? ''}`
  return {
    offered,
    refused: /.*(does not do that|This is an accountant|just now|Something went wrong).*/.exec(shown)?.[0],
  }
}
