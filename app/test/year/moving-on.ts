/** After the year, the books are backed up with encryption, and restored on a new computer. */
import { type Bakery, computerOf, signIn, YEAR } from './bakery'

const SECRET = 'Nine slow herons, 1 pond'

export async function writeWorkpapers({ ask }: Bakery): Promise<void> {
  await ask('workpapers:taxTrialBalance', { year: YEAR })
  await ask('workpapers:build', { from: `${YEAR}-01-01`, to: `${YEAR}-12-31` })
}

/** Makes an encrypted backup, and returns its path. */
export async function sealOnStick({ ask, askIn }: Bakery): Promise<string> {
  await ask('backup:key:set', { secret: SECRET, confirmed: true })
  await askIn('Stick', 'backup:chooseFolder')
  await ask('backup:settings', { encrypt: true })
  const { external, externalError } = await ask('company:backup', { secret: SECRET })
  if (!external) throw new Error(externalError ?? 'There is no copy on the stick.')
  return external.path
}

export async function restoreOnNewComputer(path: string, home: string, town: Bakery['town']) {
  const computer = computerOf('NEW', home, town, false)
  await computer.askIn('Restored', 'backup:restore', { path, secret: SECRET })
  await computer.askIn('Restored', 'company:open')
  await signIn(computer.ask)
  return computer
}
