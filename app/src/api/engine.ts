/** What every operation has at hand: the open company and the machine's services. */
import { basename } from 'node:path'
import { type Asked, type LongReport, readBeside } from '../core/all-rooms/long-reports'
import { type Edited, refuseIfChanged } from '../core/changed-meanwhile'
import type { ArrivedCopy } from '../core/closing/arrived-copies'
import type { FolderKeeper, Obstacle } from '../core/folder/keeper'
import type { Host } from '../core/host'
import { type Books, getMeta } from '../core/ledger/books'
import type { AllowedLinks } from '../core/links'
import type { ApiDescription } from '../core/local-api/description'
import type { LocalApi } from './local-api-running'

export interface Engine {
  host: Host
  /** Marks the open company's folder for other machines to see. */
  folders?: FolderKeeper
  /** Names this installation to the maker's service; may be empty. */
  installationId: string
  /** Which links of any company work on this computer. */
  links: AllowedLinks
  company: OpenCompany | null
  /** Where a backup was restored to last, so that it can be opened without being looked for. */
  restoredDir: string | null
  /** Where the open books were, when what lies there by now could not be opened. */
  lostDir: string | null
  /** The folder that was just refused, because its company file holds more than data. */
  refusedDir: string | null
  /** The accountant's copies among which somebody has to choose, since they lie in one folder. */
  arrived: ArrivedCopy[]
  localApi: LocalApi
  /** What the program can do, as other programs are told of it. */
  describe(): ApiDescription
  /** The open company, or the refusal when none is. */
  requireCompany(): OpenCompany
  /**
   * Opens the company in a folder, making its file when it has none, with what `begin` writes into it. The company that
   * was open closes first.
   */
  openCompanyFolder(dir: string, begin?: (db: Books) => void): CompanyInfo
  /** Opens the folder that was just refused, without what would act by itself there. */
  openRefused(): CompanyInfo
  /** True when a company was open. */
  closeCompany(): boolean
}

export interface OpenCompany {
  db: Books
  /** Its folder. While another machine has that, the books are a copy that lies elsewhere. */
  dir: string
  /** What the system knew the folder's company file by when it was opened. */
  fileId: number | null
}

/** What a company is called. As long as it has no name, it is known by its folder. */
export const companyNameOf = ({ db, dir }: OpenCompany): string => getMeta(db, 'company_name') || folderName(dir)

/** The top of a drive has no name. */
export const folderName = (dir: string): string => basename(dir) || 'My company'

/** With what keeps the books from being written to, when something does. */
export interface CompanyInfo extends Partial<Obstacle> {
  dir: string
  name: string
  /** What to know about the books as they were found, in a sentence. */
  notice?: string
  /** The last day that is the accountant's, where these books are their copy. */
  dividingDate?: string
  /** The name of the accountant's copy that the company was opened from. */
  openedFrom?: string
}

/**
 * An operation on the open company's books. Without a company it is refused before the payload is looked at. The payload
 * goes to the engine as it came, and nothing goes beside it: what only the engine may decide is a last argument of its
 * own, which no caller reaches.
 */
export const onBooks =
  <Payload, Result>(work: (db: Books, payload: Payload) => Result) =>
  (engine: Engine, payload: Payload): Result =>
    work(engine.requireCompany().db, payload)

/**
 * The same for one that edits what is there. `standing` gives the fields as they stand: whoever says how those were that
 * they have changed undoes nobody else's change to them.
 */
export const editing =
  <Payload extends object, Result>(
    standing: (db: Books, payload: Payload) => object,
    work: (db: Books, payload: Payload) => Result,
  ) =>
  (engine: Engine, payload: Payload & Edited): Result => {
    const { db } = engine.requireCompany()
    refuseIfChanged(payload.was, () => standing(db, payload))
    return work(db, payload)
  }

/** The same for one that writes the whole record anew: what the person has left alone stays as it stands. */
export const rewriting = <Payload extends object, Result>(
  standing: (db: Books, payload: Payload) => Partial<Payload>,
  work: (db: Books, payload: Payload) => Result,
) => {
  const edit = editing(standing, work)
  return (engine: Engine, given: Payload & Edited): Result =>
    edit(engine, given.was ? { ...standing(engine.requireCompany().db, given), ...given } : given)
}

/** The same for a report that passes over all the years: it is read beside the books. */
export const besideBooks = <Name extends LongReport>(name: Name) =>
  onBooks((db, asked: Asked<Name>) => readBeside(db, name, asked))

/** The same for an operation that also asks others over the network, or keeps a secret: it is given the engine too. */
export const reachingOut =
  <Payload, Result>(work: (db: Books, payload: Payload, by: Engine) => Promise<Result>) =>
  async (engine: Engine, payload: Payload): Promise<Result> =>
    work(engine.requireCompany().db, payload, engine)

/** The payload of an operation on one record. */
export interface ById {
  id: number
}
