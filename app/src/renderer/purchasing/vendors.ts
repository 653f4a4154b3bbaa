/** The field for choosing a vendor, their usual account, and the dialog that adds one. */
import type { Answer } from '../../api'
import type { AccountType } from '../../core/ledger/accounts'
import type { Duty } from '../../core/ledger/seed-coa'
import {
  accountsOf,
  actions,
  api,
  byCode,
  type Field,
  form,
  html,
  mayAsk,
  read,
  selectField,
  type TypedLines,
} from '../frame'
import { type Parties, partiesToChoose, partyField, partyFields } from '../trade/parties'

const VENDORS: Parties<Answer<'vendors:list'>[number]> = {
  list: () => api('vendors:list'),
  add: addVendor,
  mayAdd: () => mayAsk('vendors:create'),
  none: 'Add a vendor first.',
}

export const vendorsToChoose = () => partiesToChoose(VENDORS)

export const vendorField = (vendors: Answer<'vendors:list'>, caption = 'Vendor') =>
  partyField(caption, VENDORS, vendors)

/**
 * The accounts that a purchase can go to, the expenses first. None of them holds money: people would take it for the
 * account that they pay from.
 */
export const boughtFor = (types: AccountType[] = ['expense', 'asset', 'liability']) =>
  types
    .flatMap((type) => accountsOf(type))
    .filter(({ cash_like, does }) => !cash_like && !does.some((duty) => NOT_BOUGHT.includes(duty)))

const NOT_BOUGHT: Duty[] = ['payables', 'undeposited', 'cardClearing']

/**
 * Fills in the vendor's usual account on the lines whenever another vendor is chosen. Lines that the person has changed
 * keep their account.
 */
export function followVendor<Line extends { accountCode: Field<string | null> }>(
  vendorId: Field<number>,
  vendors: Answer<'vendors:list'>,
  { lines, isBlank }: TypedLines<Line, never>,
): void {
  let before = usualAccount(vendorId, vendors)
  vendorId.whenChanged(() => {
    const usual = usualAccount(vendorId, vendors)
    for (const line of lines) {
      const isFilledIn = usual && line.accountCode.valueIfAny === before
      if (isBlank(line) || isFilledIn) line.accountCode.value = usual
    }
    before = usual ?? before
  })
}

export const usualAccount = (vendorId: Field<number>, vendors: Answer<'vendors:list'>): string | null =>
  vendors.find(({ id }) => id === vendorId.valueIfAny)?.default_account_code ?? null

export const newVendor = () => addVendor()
newVendor.comesTo = 'vendors:create' as const

function addVendor(name?: string): Promise<number | null> {
  const typed = {
    ...partyFields(name),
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
