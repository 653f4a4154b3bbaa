/** The field for the sales tax rate of a new quote, invoice or credit note. */
import { api, type Look, percent, percentField } from '../frame'

/** Begins at 0, which charges no tax, so the rate of the newest invoice stands below as a reminder. */
export async function taxRateField(look: Look = {}): Promise<ReturnType<typeof percentField>> {
  const [newest] = await api('invoices:list', { limit: 1 })
  const rateBp = newest && (await api('invoices:get', { id: newest.id }))?.tax_rate_bp
  return percentField('Sales tax %', 0, { ...look, hint: Boolean(rateBp) && `last time ${percent(rateBp as number)}` })
}
