/** A stand-in for the maker's backup service. */
import { createHash } from 'node:crypto'

const shaOf = (bytes: Buffer) => createHash('sha256').update(bytes).digest('hex').toUpperCase()

export type OnlineStore = ReturnType<typeof onlineStore>

export function onlineStore() {
  const store = {
    /** The backups, by their keys. */
    kept: new Map<string, Buffer>(),
    /** The paths of all requests. */
    asked: [] as string[],
    /** Lets a test change a backup while it is downloaded. */
    onTheWay: (bytes: Buffer) => bytes,
    isAway: false,
    fetch: (async (address, { headers = {}, body } = {}) => {
      const { kept, asked, onTheWay, isAway } = store
      const { pathname, searchParams } = new URL(String(address))
      const sent = new Headers(headers)
      asked.push(pathname)
      if (isAway) throw new TypeError('fetch failed', { cause: new Error('connect ECONNREFUSED') })
      if (pathname === '/api/backup/upload') {
        const bytes = Buffer.from(body as Uint8Array)
        const isSealed = bytes.toString('latin1', 0, 8) === 'VXBACKUP'
        if (!isSealed || shaOf(bytes) !== sent.get('x-vx-sha256')?.toUpperCase()) {
          return new Response('{}', { status: 400 })
        }
        kept.set(`${sent.get('x-vx-company')}/${kept.size}`, bytes)
        return Response.json({ bytes: bytes.length })
      }
      if (pathname === '/api/backup/fetch') {
        const bytes = kept.get(searchParams.get('key') ?? '')
        if (!bytes) return Response.json({ error: 'There is no such copy.' }, { status: 404 })
        return new Response(new Uint8Array(onTheWay(bytes)), { headers: { 'x-vx-sha256': shaOf(bytes) } })
      }
      if (pathname === '/api/backup/prune') return Response.json({ removed: 0, ...JSON.parse(String(body)) })
      const backups = [...kept]
        .filter(([key]) => key.startsWith(`${searchParams.get('company')}/`))
        .map(([key, { length }]) => ({ key, bytes: length, uploaded: new Date().toISOString() }))
      return Response.json({ backups, quota: { objects: kept.size, maxObjects: 40, bytes: 0 } })
    }) as typeof fetch,
  }
  return store
}
