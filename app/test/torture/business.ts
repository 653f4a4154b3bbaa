/** A company that does business at random, through the door, on a computer that can fail in the middle of it. */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { backupSettings } from '../../src/core/backups/settings'
import { COMPANY_FILE } from '../../src/core/folder/files'
import { type Books, transact, value } from '../../src/core/ledger/books'
import { chance } from '../chance'
import { startComputer } from '../main/computer'
import { calendar, furnish, happenings, isEarned } from '../random-days'
import { doPaperwork, plugInStick } from './papers'

export type Business = Awaited<ReturnType<typeof openBusiness>>

/** Opens the company that lies in a folder together with its stick and the copies that it gives away, or makes it. */
export async function openBusiness(folder: string, seed = 1) {
  const company = join(folder, 'Books')
  const { api, ask, choose, shutDown } = startComputer('DESK', { renderPdf: async (page) => Buffer.from(page) })
  await choose(existsSync(join(company, COMPANY_FILE)) ? 'company:open' : 'company:new', company)
  const db = api.db as Books
  if (value(db, 'SELECT 1 FROM customers') === null) transact(db, () => furnish(db))
  // Each time it is another computer, on which the stick has to be chosen anew.
  if (!backupSettings(db).externalDir) await plugInStick(db, folder)

  const by = chance(seed)
  // The door does with what happens all that it does with an operation of the program.
  let name = ''
  api.API['entries:happen'] = () => {
    name = by.pick(calendar)
    happenings[name]?.happen(db, by)
  }

  return {
    db,
    by,
    shutDown,
    /** Gives the sentence that a person would read who does something that leaves a file. */
    doPaperwork: (): Promise<string | null> => refusalOf(doPaperwork({ ask, db, by, folder })),
    /** Lets one thing happen. Gives the sentence that a person would read, unless a refusal was due. */
    async happen(): Promise<string | null> {
      const refusal = await refusalOf(ask('entries:happen'))
      return refusal && isEarned(name, refusal) ? null : refusal
    },
  }
}

const refusalOf = (work: Promise<unknown>): Promise<string | null> =>
  work.then(
    () => null,
    (error: Error) => error.message,
  )
