/** Knows the types of documents by the extensions of their files. */
import { extname } from 'node:path'
import { ownValue } from '../input'

const MIME_BY_EXT: Record<string, string> = {
  '.pdf': 'application/pdf',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.png': 'image/png',
  '.heic': 'image/heic',
  '.webp': 'image/webp',
  '.gif': 'image/gif',
  '.txt': 'text/plain',
  '.csv': 'text/csv',
}

const OFFICE = ['.doc', '.docx', '.odt', '.rtf', '.xls', '.xlsx', '.ods', '.ppt', '.pptx', '.odp']

/** The extensions that a file dialog offers, without dots. */
export const USUAL_EXTENSIONS = Object.keys(MIME_BY_EXT).map((ending) => ending.slice(1))

export const mimeOf = (path: string): string =>
  ownValue(MIME_BY_EXT, extname(path).toLowerCase()) ?? 'application/octet-stream'

/** Whether a file can safely be opened. Any other might be a program, which opening would start. */
export function isReadable(path: string): boolean {
  const ending = extname(path).toLowerCase()
  return Object.hasOwn(MIME_BY_EXT, ending) || OFFICE.includes(ending)
}
