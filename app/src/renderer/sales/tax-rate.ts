/** The field for the sales tax rate of a new quote, invoice or credit note. */
import { api, follow, here, type Look, linky, percent, percentField } from '../frame'

/**
 * Usually begins at 0, which charges no tax, so the rate of the last invoice that was issued with a tax stands below as
 * a reminder. One press fills it in.
 */
export async function taxRateField(look: Look = {}, rateBp = 0): Promise<ReturnType<typeof percentField>> {
  const [last] = await api('invoices:list', { status: 'issued', taxed: true, limit: 1 })
  const invoice = last && (await api('invoices:get', { id: last.id }))
  if (!invoice) return percentField('Sales tax %', rateBp, look)
  const fillIn = here(() => {
    field.value = invoice.tax_rate_bp
    follow()
  })
  const hint = linky(`last time ${percent(invoice.tax_rate_bp)}`, fillIn)
  const field: ReturnType<typeof percentField> = percentField('Sales tax %', rateBp, { ...look, hint })
  return field
}
