/** The field for the sales tax rate of a new quote, invoice or credit note. */
import { api, button, type Field, here, type Look, linky, live, percent, percentField } from '../frame'

/**
 * Usually begins at 0, which charges no tax. If the customer was charged some last time, the form stops once before it
 * goes on without, and for a new customer if everybody was. One press fills in that rate, or the last one that anybody
 * was charged.
 */
export async function taxRateField(
  customerId: () => number | null,
  look: Look = {},
  rateBp = 0,
): Promise<Field<number>> {
  const rates = await api('invoices:taxRates')
  const taxed = rates.filter(({ tax_rate_bp }) => tax_rate_bp > 0)
  const usual = taxed.length === rates.length ? taxed[0] : undefined
  const expected = () => {
    const own = rates.find(({ customer_id: id }) => id === customerId()) ?? usual
    return own?.tax_rate_bp ? own : undefined
  }
  const fillIn = (lastBp: number) =>
    here(() => {
      field.value = lastBp
      field.focus()
    })
  const reminder = () => {
    if (field.isDisabled) return false
    const own = expected()
    if (own && field.valueIfAny === 0) {
      return button(`Use ${percent(own.tax_rate_bp)}`, fillIn(own.tax_rate_bp), 'sm')
    }
    const last = own ?? taxed[0]
    return last && linky(`last time ${percent(last.tax_rate_bp)}`, fillIn(last.tax_rate_bp))
  }
  const doubt = (typedBp: number) => {
    const own = typedBp === 0 && expected()
    return (
      own && `${own.customer_name} was charged ${percent(own.tax_rate_bp)} last time. Use it again, or go on without.`
    )
  }
  const field: Field<number> = percentField('Sales tax %', rateBp, {
    ...look,
    doubt,
    hint: taxed.length > 0 && live(reminder),
  })
  return field
}
