/** What may be done in an accountant's copy: only what can be merged back into the owner's file. */
import { ANSWERED_BEFORE_SIGN_IN, needs } from '../core/access/permissions'
import { copyMark } from '../core/closing/accountants-copy'
import { TOUCHES_NO_BOOKS } from './app'
import type { Engine } from './engine'

/** What it lets through beyond reading. */
const ALLOWED = new Set([
  ...TOUCHES_NO_BOOKS,
  ...ANSWERED_BEFORE_SIGN_IN,
  ...['entries:post', 'entries:correct', 'entries:reverse'],
  ...['close:do', 'close:year', 'close:monthEnd', 'close:reopen', 'lock:set', 'lock:unlock'],
  ...['accountant:changes', 'accountant:state'],
  ...['api:serverStart', 'api:serverStop', 'api:issue', 'api:revoke', 'api:connect'],
  ...['api:addToClaude', 'api:connectClaude', 'api:connectApp', 'api:apps'],
  ...['workpapers:build', 'workpapers:taxTrialBalance'],
])

/** The sentence that refuses an operation in an accountant's copy, or null. */
export function copyRefuses({ company }: Engine, op: string): string | null {
  if (ALLOWED.has(op) || needs(op)?.endsWith('.read')) return null
  const copy = company && copyMark(company.db)
  return (
    copy &&
    `This is an accountant's copy, dividing date ${copy.dividingDate}. It can read everything and post journal entries, corrections and reversals, and that is all: anything else would have nothing to merge back into the owner's file.`
  )
}
