/** The dialog that re-opens a closed period. */
import { api, dateField, form, html, note, optional, read, textField } from '../frame'

export async function reopenForm(): Promise<void> {
  const typed = {
    through: optional(
      dateField('Leave closed through, blank re-opens everything', null, { placeholder: '2026-09-30' }),
    ),
    reason: textField('Reason', '', { placeholder: 'Accountant found a misposting in October' }),
  }
  await form({
    title: 'Re-open a closed period',
    body: html`${note(
      'Re-opening lets entries be posted, corrected and reversed in a period that has been reported on. The reason you give is written into the log permanently.',
      'warn',
    )}
      ${typed.through} ${typed.reason}`,
    yes: 'Re-open',
    isDanger: true,
    submit: () => api('close:reopen', read(typed)),
    done: 'Re-opened.',
  })
}
reopenForm.comesTo = 'close:reopen' as const
