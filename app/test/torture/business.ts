/** A company with random events, on a computer that may crash at any time. */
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

/** Opens the company in `folder`/Books, or creates it. Its second backup folder is in `folder` too. */
export async function openBusiness(folder: string, seed = 1) {
  const company = join(folder, 'Books')
  const { api, ask, choose, shutDown } = startComputer('DESK', { renderPdf: async (page) => Buffer.from(page) })
  await choose(existsSync(join(company, COMPANY_FILE)) ? 'company:open' : 'company:new', company)
  const db = api.db as Books
  if (value(db, 'SELECT 1 FROM customers') === null) transact(db, () => furnish(db))
  // Each start is a new computer to the company, so the second backup folder has to be set again.
  if (!backupSettings(db).externalDir) await plugInStick(db, folder)

  const by = chance(seed)
  // Adds an operation that runs a random event, so that events pass the same checks as real operations.
  let name = ''
  api.API['entries:happen'] = () => {
    name = by.pick(calendar)
    happenings[name]?.happen(db, by)
  }

  return {
    db,
    by,
    shutDown,
    /** Does something that creates a file. Returns the message if that fails. */
    doPaperwork: (): Promise<string | null> => refusalOf(doPaperwork({ ask, db, by, folder })),
    /** Runs one random event. Returns the message if it was refused for no expected reason. */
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
