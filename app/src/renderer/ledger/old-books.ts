/**
 * Notes on reports that reach back to before a company came over from another program. Its books begin with the balances
 * of one day, which a report for a few weeks would show as earned and moved in them.
 */
import type { Period } from '../../core/ledger/ranges'
import { addDays, api, html, type Markup, note } from '../frame'

type Dates = Required<{ [Day in keyof Period]: string }>

export async function incomeOfOldBooks({ from, to }: Dates): Promise<Markup | false> {
  const { until } = await api('reports:oldBooks')
  const yearStart = `${until?.slice(0, 4)}-01-01`
  if (until === null || from > until || (from === yearStart && to >= until)) return false
  return to < until
    ? note(
        html`<b>This period is in your old program.</b> You came over to these books at the end of ${until}. They only have
          what was still unpaid by then.`,
        'warn',
      )
    : note(
        html`<b>These figures are not of this period alone.</b> You came over to these books at the end of ${until}, and all
          that ${until.slice(0, 4)} had earned and spent by then counts on that day. Begin with ${yearStart} for the year, or
          with ${addDays(until, 1)} for what came after.`,
        'warn',
      )
}

export async function moneyOfOldBooks({ from, to }: Dates): Promise<Markup | false> {
  const { until } = await api('reports:oldBooks')
  return (
    until !== null &&
    from <= until &&
    to >= until &&
    note(
      html`<b>All that these books began with counts here as moved.</b> You came over to them at the end of ${until}. Begin
        with ${addDays(until, 1)} for what has moved since.`,
      'warn',
    )
  )
}
