/** Tells texts and files apart by their content. */
import { createHash } from 'node:crypto'

export const shaOfText = (text: unknown): string => createHash('sha256').update(String(text)).digest('hex')

export const shaOfBytes = (bytes: Uint8Array): string => createHash('sha256').update(bytes).digest('hex')
