/** The dialog that re-opens a closed period. */
import { accountantsDay, api, dateField, form, html, lastMonthEnd, note, optional, read, textField } from '../frame'

/** `lock` is the day through which the books are closed. Mostly only its month is opened again. */
export async function reopenForm(lock: string): Promise<void> {
  const typed = {
    through: optional(
      dateField('Leave closed through, blank re-opens everything', lastMonthEnd(lock), { placeholder: '2026-09-30' }),
    ),
    reason: textField('Reason', '', { placeholder: 'Accountant found a misposting in October' }),
  }
  const dividingDate = await accountantsDay()
  await form({
    title: 'Re-open a closed period',
    body: html`${note(
      'Re-opening lets entries be posted, corrected and reversed in a period that has been reported on. The reason you give is written into the log permanently.',
      'warn',
    )}
      ${
        dividingDate &&
        note(
          html`<b>Your accountant is working in a copy through ${dividingDate}.</b> If you re-open that period, both of you
            can post the same there, such as one row of the bank, and it counts twice. Leave it closed through
            ${dividingDate}, or tell them what you post.`,
          'bad',
        )
      }
      ${typed.through} ${typed.reason}`,
    yes: 'Re-open',
    isDanger: true,
    submit: () => api('close:reopen', read(typed)),
    done: 'Re-opened.',
  })
}
reopenForm.comesTo = 'close:reopen' as const
