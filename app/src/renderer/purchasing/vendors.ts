/** Whom a purchase is from: the vendors to choose from with their usual accounts, and the dialog that adds one. */
import type { Answer } from '../../api'
import { accountsOf, actions, api, byCode, type Field, form, html, read, selectField, type TypedLines } from '../frame'
import { partiesToChoose, partyField, partyFields } from '../trade/parties'

export const vendorsToChoose = () =>
  partiesToChoose({ list: () => api('vendors:list'), add: newVendor, none: 'Add a vendor first.' })

export const vendorField = (vendors: Answer<'vendors:list'>, caption = 'Vendor') => partyField(caption, vendors)

/** The accounts that a purchase can be coded to. */
export const boughtFor = () => accountsOf('expense', 'asset', 'liability')

/** Puts a vendor's usual account on the lines that are still untouched, whenever another vendor is chosen. */
export function followVendor<Line extends { accountCode: Field<string | null> }>(
  vendorId: Field<number>,
  vendors: Answer<'vendors:list'>,
  { lines, isBlank }: TypedLines<Line, never>,
): void {
  vendorId.whenChanged(() => {
    for (const { accountCode } of lines.filter(isBlank)) accountCode.value = usualAccount(vendorId, vendors)
  })
}

export const usualAccount = (vendorId: Field<number>, vendors: Answer<'vendors:list'>): string | null =>
  vendors.find(({ id }) => id === vendorId.valueIfAny)?.default_account_code ?? null

export function newVendor(): Promise<number | null> {
  const typed = {
    ...partyFields(),
    defaultAccountCode: selectField(
      'Usually coded to',
      [{ value: null, words: 'Ask me each time' }, ...byCode(boughtFor())],
      null,
      {
        hint: 'Setting an account here means every future bill from this vendor is coded correctly without anyone choosing one.',
      },
    ),
  }
  return form({
    title: 'New vendor',
    body: html`${typed.name}
      <div class="row2">${typed.email} ${typed.termsDays}</div>
      ${typed.defaultAccountCode} ${typed.address}`,
    yes: 'Create',
    submit: () => api('vendors:create', read(typed)),
    done: 'Vendor added.',
  })
}

actions.newVendor = newVendor
