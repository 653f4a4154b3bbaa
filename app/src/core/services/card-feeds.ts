/**
 * Keeps the companies on this computer apart for their card feeds. The service knows a processor's key only by the
 * installation that asks. So the first company asks under the id of this computer, and each further one under its own.
 */
import type { Host } from '../host'
import { ownValue, parsed } from '../input'
import { newInstallationId, readSettings, writeSettings } from '../installation/settings'
import type { Books } from '../ledger/books'
import type { Installation } from './asking'
import { cloudSettings, companyCloudId } from './settings'

interface Computer extends Installation {
  host: Installation['host'] & Pick<Host, 'configDir'>
}

/** The ids under which companies ask, by the companies' own ids. */
const idsKept = ({ host }: Computer): Record<string, string> => Object(parsed(readSettings(host, 'card-feeds.json')))

/** The installation as which a company asks for its card feeds. */
export function askingForCards<By extends Computer>(db: Books, by: By): By {
  const ids = idsKept(by)
  const own = ownValue(ids, cloudSettings(db).companyId)
  if (own) return { ...by, installationId: own }
  // If the computer's id is another company's, nothing is connected yet, and so nothing is known under a new one.
  return Object.values(ids).includes(by.installationId) ? { ...by, installationId: newInstallationId() } : by
}

/** Keeps the id under which a company has connected or used a processor: from then on, it always asks under that. */
export function keepAsking(db: Books, { host, installationId }: Computer, by: Computer): void {
  const company = companyCloudId(db)
  const ids = idsKept(by)
  if (ids[company] === installationId) return
  try {
    writeSettings(host, 'card-feeds.json', JSON.stringify({ ...ids, [company]: installationId }))
  } catch (failure) {
    // The computer's own id is known without this. What is connected under another one would be lost.
    if (installationId !== by.installationId) throw failure
  }
}
