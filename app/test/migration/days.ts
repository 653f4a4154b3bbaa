/** Random imports of transactions from other programs, and accounts that do something else from then on. */
import { accountAsGiven } from '../../src/core/ledger/account-changing'
import { accountByCode } from '../../src/core/ledger/accounts'
import { type Books, transact } from '../../src/core/ledger/books'
import { accountFor } from '../../src/core/ledger/own-accounts'
import type { Purpose } from '../../src/core/ledger/seed-coa'
import { applyIif } from '../../src/core/migration/iif/iif-import'
import { planIif } from '../../src/core/migration/iif/iif-plan'
import { takeBackIif } from '../../src/core/migration/iif/iif-taking-back'
import { readIifTransactions } from '../../src/core/migration/iif/iif-transactions'
import { changeAccountWithDebts } from '../../src/core/migration/moved-debts'
import { atOnce } from '../books'
import { type Chance, POSTING, type RoomDays } from '../chance'

const HEADINGS = ['!TRNS\tTRNSTYPE\tDATE\tNAME\tACCNT\tAMOUNT', '!SPL\tTRNSTYPE\tDATE\tNAME\tACCNT\tAMOUNT']

/** The types of transactions, each with the account that is debited and the one that is credited. */
const TYPES = [
  ['CASH SALE', 'Cash in Bank', 'Sales'],
  ['INVOICE', 'Accounts Receivable', 'Service Income'],
  ['PAYMENT', 'Undeposited Funds', 'Accounts Receivable'],
  ['BILL', 'Office Expenses', 'Accounts Payable'],
  ['BILLPMT', 'Accounts Payable', 'Cash in Bank'],
] as const

function anyTransaction(by: Chance): string {
  const [type, taking, giving] = by.pick(TYPES)
  const [date, name, cents] = [by.day(), by.pick(['Ann', 'ben', 'Zoë', '山田商店']), 1 + by.below(900)]
  const side = (kind: string, account: string, amount: number) =>
    [kind, type, date, name, account, (amount / 100).toFixed(2)].join('\t')
  return [side('TRNS', taking, cents), side('SPL', giving, -cents), 'ENDTRNS'].join('\n')
}

/** Parts of messages with which a transaction may be refused. */
const EARNED = [...POSTING, 'there is no', 'owes']

const bringIn = (db: Books, file: string) => atOnce(db, applyIif(db, planIif(db, readIifTransactions(file))))

/** What an account may do, and the accounts that have it in turns. */
const WORK: [Purpose, string[]][] = [
  ['wages', ['6810', '6800']],
  ['depreciation', ['6850', '6900']],
  ['costOfSales', ['5000', '6400']],
]

function giveWork(db: Books, purpose: Purpose, code: string): void {
  const { id = 0 } = accountByCode(db, code) ?? {}
  changeAccountWithDebts(db, { id, does: [...(accountAsGiven(db, id).does ?? []), purpose] })
}

export const happenings: RoomDays['happenings'] = {
  'a file of another program': {
    often: 2,
    happen(db, by) {
      const file = [...HEADINGS, ...by.some(() => anyTransaction(by))].join('\n')
      const [{ failed }, { imported: again }] = transact(db, () => [bringIn(db, file), bringIn(db, file)] as const)
      const faults = failed.filter(({ why }) => !EARNED.some((words) => why.includes(words)))
      // A refused transaction may succeed the second time, for example a payment whose invoice came later in the file.
      if (faults.length > 0 || again > failed.length) {
        throw new Error(`${JSON.stringify(faults)}, and ${again} came in twice`)
      }
      return () => {
        const { failed } = transact(db, () => atOnce(db, takeBackIif(db, planIif(db, readIifTransactions(file)))))
        if (failed.length > 0) throw new Error(`Could not be taken back: ${JSON.stringify(failed)}`)
      }
    },
  },
  'another account does something': {
    often: 1,
    happen(db, by) {
      const [purpose, codes] = by.pick(WORK)
      const { code } = accountFor(db, purpose)
      giveWork(db, purpose, by.pick(codes))
      // Goods that were sold in between stay with the account that has their cost.
      return purpose === 'costOfSales' ? undefined : () => giveWork(db, purpose, code)
    },
    changesClosed: { stock: 'The list of items says where their costs go from now on.' },
  },
}

export const counts = ['SELECT COUNT(*) FROM iif_imports']

export const tieBacks: RoomDays['tieBacks'] = {}
