/**
 * How a made-up business is described: in plain data, with all sums in cents. From it follow its payments over some
 * months, what its people record of them, and what its bank writes.
 */
export interface Business {
  name: string
  /** The first day, which begins a month. */
  from: string
  months: number
  /** The bank balance on the day before. */
  opening: number
  /** How invoices are numbered: 'A' and 12 give "A012". By default from "1001". */
  invoices?: { before: string; first: number }
  statements: {
    every: 'week' | 'month'
    /** How many days of the last statement each one tells again. */
    again: number
    /** How many days after its end it is brought into the books. */
    after: Span
  }
  bank: Bank
  /** The day on which the bank pays for the company's card, if it has one. */
  cardBill?: { day: number; habits: Habits }
  money: Stream[]
}

/** The least and the most. */
export type Span = [from: number, to: number]

/**
 * How people record a payment: promptly, late but on the right day, late on the day of typing, not yet (its document is
 * open), with a bank slip, typed in the journal, as a recurring entry, or never by themselves.
 */
export type Habit = 'prompt' | 'late' | 'typed' | 'open' | 'slip' | 'journal' | 'recurring' | 'new'

/** How often something is recorded in which way, compared with the others. */
export type Habits = Partial<Record<Habit, number>>

/** One kind of payments. */
export interface Stream {
  /** An `entry` is money without a document. `takings` are typed each day, and the bank has them later. */
  what: 'invoice' | 'bill' | 'wages' | 'entry' | 'takings'
  /** Its line in the result; by default, that of the habit. */
  kind?: string
  who: string[]
  /** For people, whom some banks call "D Hartley". */
  arePeople?: boolean
  /** What the bank calls them, where the money comes from somebody else, such as a parent. */
  bankNames?: Record<string, string>
  /** So many times a month in all. */
  often?: number
  /** Once a month for each party, between two days. */
  days?: Span
  /** Every so many days. */
  every?: number
  /** One of some sums, or any between two in whole steps. With `same`, a party always has the same one. */
  sums?: { of: number[]; same?: boolean } | { from: number; to: number; step?: number; same?: boolean }
  /** Whom a pay run pays, and how much at least. */
  pay?: [name: string, cents: number][]
  /** Whether the bank shows each person's wage, and not one sum. */
  isEach?: boolean
  /** The ways to pay, as in `says` of the bank. */
  by: string | string[]
  isIn?: boolean
  /** Whether it is paid with the company's card. */
  isCard?: boolean
  /** What the payer writes, if not as most payers do (`Bank.writes`). Without a document, that is nothing else. */
  forWhat?: string[]
  /** Where the money belongs. */
  account: string
  /** What people type in the journal. */
  memo?: string
  habits: Habits
  /** How many days before its payment a document is written. */
  terms?: Span
  /** The share of payments that are for two documents. */
  together?: number
  /** The share of payments that are for half of a document. */
  inParts?: number
  /** For whom else somebody pays in the same sum, as for both children. */
  alsoFor?: Record<string, string>
  /**
   * Where customers pay by card, or in cash that is brought to the bank: every so many days it comes in one sum, less so many
   * hundredths of a percent.
   */
  payout?: { every: number; keeps: Span; isCash?: boolean }
}

export interface Bank {
  /** Whether it writes in capitals. */
  capitals?: boolean
  /** Whether it has no letters with accents. */
  isPlain?: boolean
  holidays: string[]
  towns: string[]
  file: {
    /** The headings, and what is below each. */
    columns: Record<string, Cell>
    dates: string
    separator?: string
    decimal?: string
    thousands?: string
    /** The words for money that goes out, and for money that comes in. */
    sides?: [string, string]
  }
  /** How often payers write what they pay, how often the number is wrong, and in which words they do. */
  writes: { numbers: number; typos: number; as: string[] }
  /**
   * For each way to pay: the working days until the bank shows the money, and what it writes. `{name 18}` is the party's
   * name cut to 18 letters, `{for}` what the payer wrote, `{digits 6}` changes each time, and `{same 6}` stays the same for
   * a party. A bar begins the next column.
   */
  says: Record<string, { days: Span; texts: string[] }>
}

export type Cell = 'day' | 'text' | 'text 2' | 'text 3' | 'amount' | 'side' | 'out' | 'in' | 'cheque'
