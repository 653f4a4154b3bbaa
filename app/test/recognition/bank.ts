/** What a bank writes about a movement, and the files in which it does. */
import type { Bank, Cell } from './business'
import type { Luck } from './luck'
import type { Movement, Payment } from './movements'

export interface Words {
  /** The texts on the bank's row, by column. */
  texts: string[]
  /** Whether they have the right number of what is paid. */
  tellsNumber: boolean
  /** Whether they say what it is for, and that is no document. */
  tellsOther: boolean
  /** The name on the row, if another party had paid or was paid; '' where the bank names nobody. */
  nameFor(party: string): string
}

const NAME = /\{(name|surname|initial) ?(\d*)\}/g

/** A bank always writes the same for the same party. */
function formOf({ says }: Bank, { by, party }: Pick<Payment, 'by' | 'party'>): string {
  const texts = says[by]?.texts ?? []
  return texts[sumOfLetters(party) % texts.length] ?? ''
}

const sumOfLetters = (text: string): number => [...text].reduce((sum, letter) => sum + letter.charCodeAt(0), 0)

/** Whether the bank's text names the party of a payment, as far as it is up to the bank. */
export const namesParty = (bank: Bank, payment: Payment): boolean => formOf(bank, payment).search(NAME) >= 0

/** Writes the bank's row of a payment. */
export function wordsFor(bank: Bank, payment: Payment, luck: Luck): Words {
  const { party, cheque, caused, stream } = payment
  const form = formOf(bank, payment)
  const paid = wordsOfPayer(bank, payment, luck)
  const tellsFor = form.includes('{for')
  const nameOn = (other: string) => nameIn(stream.bankNames?.[other] ?? other, stream.arePeople)
  const others: Record<string, string | undefined> = {
    for: paid.words,
    cheque,
    same: String(7919 * sumOfLetters(party) ** 3).padStart(12, '4'),
    day: `${caused.slice(8)}${MONTHS[Number(caused.slice(5, 7)) - 1]}`,
    town: bank.towns[sumOfLetters(party) % bank.towns.length],
  }
  const fill = (_: string, part: string, length: string) =>
    part === 'digits' ? luck.digits(Number(length)) : cut(bank, nameOn(party)[part] ?? others[part] ?? '', length)
  const texts = form
    .replace(/\{(\w+) ?(\d*)\}/g, fill)
    .split('|')
    .map((text) => text.replace(/\s+/g, ' ').trim())
  return {
    texts: bank.capitals ? texts.map((text) => text.toUpperCase()) : texts,
    tellsNumber: tellsFor && paid.isNumber,
    tellsOther: tellsFor && !payment.papers.length && paid.words !== '',
    nameFor: (other) =>
      [...form.matchAll(NAME)]
        .map(([, part = '', length = '']) => cut(bank, nameOn(other)[part] ?? '', length))
        .join(' ') + (tellsFor && paid.isName ? other : ''),
  }
}

const MONTHS = ['JAN', 'FEB', 'MAR', 'APR', 'MAY', 'JUN', 'JUL', 'AUG', 'SEP', 'OCT', 'NOV', 'DEC']

/** The forms in which banks write a name: "Daniel Hartley", "Hartley Daniel", or "D Hartley". */
const nameIn = (name: string, isPerson = false): Record<string, string> => ({
  name,
  surname: name.replace(/^(.*) (\S+)$/, '$2 $1'),
  initial: isPerson ? name.replace(/^(\S)\S* (.* )?(\S+)$/, '$1 $3') : name,
})

function cut({ isPlain }: Bank, text: string, length: string): string {
  const written = isPlain
    ? text
        .replace(/[łŁøØßıæÆ]/g, (letter) => PLAIN[letter] ?? '')
        .normalize('NFD')
        .replace(/\p{M}/gu, '')
    : text
  return written.slice(0, Number(length) || undefined).trim()
}

/** Letters that Unicode does not take apart into a plain one and an accent. */
const PLAIN: Record<string, string> = { ł: 'l', Ł: 'L', ø: 'o', Ø: 'O', ß: 'ss', ı: 'i', æ: 'ae', Æ: 'AE' }

/**
 * What the payer wrote: often the numbers of what is paid, and sometimes with a slip of the finger. Or only what it is for,
 * such as "dues {party}".
 */
function wordsOfPayer({ writes }: Bank, { papers, party, stream }: Payment, luck: Luck) {
  if (!papers.length) return { words: stream.forWhat ? luck.pick(stream.forWhat) : '', isNumber: false, isName: false }
  if (!luck.happens(writes.numbers)) return { words: '', isNumber: false, isName: false }
  const isWrong = luck.happens(writes.typos)
  const numbers = papers.map(({ number }) => (isWrong ? mistyped(number, luck) : number)).join(' ')
  const form = luck.pick(stream.forWhat ?? writes.as)
  return {
    words: form.replace('{number}', numbers).replace('{party}', party),
    isNumber: !isWrong && form.includes('{number}'),
    isName: form.includes('{party}'),
  }
}

/** Leaves out one of the last digits, or changes two of them. */
function mistyped(number: string, luck: Luck): string {
  const at = number.length - 1 - luck.below(2)
  if (luck.happens(0.5)) return number.slice(0, at) + number.slice(at + 1)
  return number.slice(0, at - 1) + number[at] + number[at - 1] + number.slice(at + 1)
}

/** The bank's file for some movements, in the order of their days. */
export function statementFile({ file }: Bank, movements: Movement[]): string {
  const { separator = ',', decimal = '.', thousands = '', sides = ['DR', 'CR'] } = file
  const quoted = (cell: string) =>
    cell.includes(separator) || cell.includes('"') ? `"${cell.replaceAll('"', '""')}"` : cell
  const money = (cents: number) => {
    const [whole = '', part] = (cents / 100).toFixed(2).split('.')
    return `${whole.replace(/\B(?=(\d{3})+$)/g, thousands)}${decimal}${part}`
  }
  const cells: Record<Cell, (movement: Movement) => string | undefined> = {
    day: ({ shown }) => dated(shown, file.dates),
    text: ({ texts }) => texts[0],
    'text 2': ({ texts }) => texts[1],
    'text 3': ({ texts }) => texts[2],
    amount: ({ amount }) => money(amount),
    side: ({ amount }) => sides[amount < 0 ? 0 : 1],
    out: ({ amount }) => (amount < 0 ? money(-amount) : ''),
    in: ({ amount }) => (amount > 0 ? money(amount) : ''),
    cheque: ({ cheque }) => cheque,
  }
  const lines = movements.map((movement) => Object.values(file.columns).map((cell) => cells[cell](movement) ?? ''))
  return `${[Object.keys(file.columns), ...lines].map((line) => line.map(quoted).join(separator)).join('\n')}\n`
}

function dated(day: string, form: string): string {
  const [year = '', month = '', date = ''] = day.split('-')
  return form.replace('YYYY', year).replace('YY', year.slice(2)).replace('MM', month).replace('DD', date)
}
