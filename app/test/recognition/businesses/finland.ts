/** Chimney sweeps in Finland, and its bank. */
import type { Bank, Business } from '../business'

/**
 * Describes one business as plain data that is built once, when the module loads. The two lists of
 * names are crossed into households, some of these get another payer, and `sweeps` joins them with
 * the bank. Each stream's `by` has to be a key of `says` here; both are plain strings, so the
 * compiler does not notice a misspelt one. Every text has exactly two bars, because the bank's
 * file has three text columns: "Palkka|{surname 30}|" fills the first two and leaves the reference
 * empty.
 */
const BANK: Bank = {
  capitals: true,
  holidays: ['2026-10-31', '2026-12-25'],
  towns: ['TAMPERE', 'NOKIA', 'KANGASALA'],
  file: {
    columns: {
      Kirjauspäivä: 'day',
      'Määrä EUROA': 'amount',
      Selitys: 'text',
      'Saaja/Maksaja': 'text 2',
      Viite: 'text 3',
    },
    dates: 'DD.MM.YYYY',
    separator: ';',
    decimal: ',',
  },
  // Nearly everybody pays with the reference that the invoice asks for.
  writes: { numbers: 0.92, typos: 0.01, as: ['{number}', 'ref={number}'] },
  says: {
    'transfer in': { days: [0, 1], texts: ['Viitesiirto|{surname 30}|{for}', 'Tilisiirto|{surname 30}|{for}'] },
    'firms in': { days: [0, 1], texts: ['Viitesiirto|{name 30}|{for}'] },
    'transfer out': { days: [0, 1], texts: ['Tilisiirto|{name 30}|{for}', 'Itsepalvelu|{name 30}|'] },
    'direct debit': { days: [0, 0], texts: ['E-lasku|{name 28}|{digits 10}', 'Suoramaksu|{name 28}|{same 9}'] },
    deposit: { days: [0, 2], texts: ['Pano||', 'Talletusautomaatti|{town}|'] },
    card: { days: [1, 3], texts: ['{name 22} {town}||'] },
    'card bill': { days: [0, 1], texts: ['Luottokorttilasku||{digits 8}'] },
    'card paid': { days: [0, 1], texts: ['Suoritus kiitos||'] },
    wages: { days: [0, 0], texts: ['Palkka|{surname 30}|'] },
    fee: { days: [0, 0], texts: ['Palvelumaksu||'] },
  },
}

// A chimney is swept once a year, so most customers come once. Many have the same surnames.
const SURNAMES = [
  'Virtanen',
  'Mäkinen',
  'Mäkelä',
  'Nieminen',
  'Niemi',
  'Korhonen',
  'Heikkilä',
  'Rantanen',
  'Ranta',
  'Lehtonen',
]
/**
 * The order matters, since the payers below are chosen by position. With twelve first names to a
 * surname, the places 4 and 10 of each dozen are taken, which are always Pekka and Ville. Another
 * number of names would spread the choice differently.
 */
const FIRST_NAMES = [
  'Matti',
  'Marja',
  'Juha',
  'Jaana',
  'Pekka',
  'Tuula',
  'Antti',
  'Kaisa',
  'Olavi',
  'Sirpa',
  'Ville',
  'Outi',
]
/**
 * Surnames are the outer loop, so the 120 households stand in dozens of one surname: 0 to 11 are
 * Virtanen, 12 to 23 Mäkinen. Twenty of them get another payer. Ville Virtanen is paid for by
 * Sanna Virtanen, who shares the surname, but Pekka Virtanen by Jari Koski, who shares nothing and
 * pays for Pekka Korhonen too.
 */
const HOUSEHOLDS = SURNAMES.flatMap((surname) => FIRST_NAMES.map((name) => `${name} ${surname}`))
/** In every sixth household, somebody else pays: the number alone tells for whom. */
const PAYERS = Object.fromEntries(
  HOUSEHOLDS.filter((_, at) => at % 6 === 4).map((name, at) => [
    name,
    at % 2
      ? `Sanna ${name.split(' ')[1]}`
      : (['Jari Koski', 'Minna Laaksonen', 'Timo Hakala', 'Anne Salo', 'Kari Ahonen'][(at / 2) % 5] ?? name),
  ]),
)

/**
 * About 34 sweepings a month make some 102 in three months, fewer than the 120 households. Their
 * few sums repeat, with 6200 listed three times in five, so a sum says little about who paid. The
 * houses with many flats pay whole multiples of the same 6200, from 4 to 50 times. Habits are
 * weights and not percentages: 1, 1 and 9 leave nine sweepings in eleven open. `days` counts for
 * each party, so the three firms with [5, 26] make three payments a month, whereas `often` is
 * shared by all in `who`.
 */
export const sweeps: Business = {
  name: 'chimney sweeps in Finland',
  from: '2026-09-01',
  months: 3,
  opening: 2_290_518,
  invoices: { before: '', first: 30417 },
  statements: { every: 'week', again: 0, after: [0, 2] },
  bank: BANK,
  cardBill: { day: 15, habits: { journal: 1, new: 2 } },
  money: [
    {
      what: 'invoice',
      kind: 'sweeping',
      arePeople: true,
      who: HOUSEHOLDS,
      bankNames: PAYERS,
      often: 34,
      terms: [2, 21],
      sums: { of: [6200, 6200, 6200, 8900, 12400] },
      by: 'transfer in',
      account: '4100',
      habits: { prompt: 1, late: 1, open: 9 },
    },
    {
      what: 'invoice',
      kind: 'houses with many flats',
      who: ['As Oy Pispalan Helmi', 'As Oy Pispalanrinne', 'As Oy Hervannan Tähti', 'Tampereen Seurakunnat'],
      often: 4,
      terms: [14, 30],
      sums: { from: 24800, to: 310000, step: 6200 },
      by: 'firms in',
      account: '4100',
      habits: { late: 1, open: 4 },
    },
    {
      what: 'bill',
      who: ['Nuohoustarvike Oy', 'Pirkan Pelti', 'Pirkan Tilitoimisto', 'Työvaate Laine', 'Autokorjaamo Niemi'],
      often: 6,
      terms: [7, 21],
      sums: { from: 3100, to: 96000 },
      by: 'transfer out',
      account: '5000',
      habits: { prompt: 4, late: 1, open: 3 },
    },
    {
      what: 'entry',
      who: ['Verohallinto'],
      days: [12, 12],
      sums: { from: 120000, to: 380000 },
      by: 'transfer out',
      account: '2200',
      memo: 'Verot {month}',
      habits: { journal: 2, new: 1 },
    },
    {
      what: 'entry',
      who: ['Kiinteistö Oy Varikko'],
      days: [2, 2],
      sums: { of: [62000] },
      by: 'direct debit',
      account: '6600',
      memo: 'Vuokra',
      habits: { recurring: 1 },
    },
    {
      what: 'wages',
      kind: 'pay run',
      isEach: true,
      who: ['everybody'],
      every: 14,
      pay: [
        ['Eero Salminen', 112000],
        ['Niko Salmi', 98000],
      ],
      by: 'wages',
      account: '6810',
      habits: { prompt: 5, open: 1 },
    },
    {
      what: 'entry',
      isCard: true,
      who: ['Neste Pirkkala', 'ABC Nokia', 'K-Rauta', 'Lounas Aitta', 'Motonet'],
      often: 13,
      sums: { from: 890, to: 17000 },
      by: 'card',
      account: '6400',
      habits: { new: 1 },
    },
    {
      what: 'entry',
      who: ['Elisa Oyj', 'Lähitapiola', 'Tampereen Energia'],
      days: [5, 26],
      sums: { from: 2900, to: 39000 },
      by: 'direct debit',
      account: '6990',
      habits: { new: 1 },
    },
    {
      what: 'entry',
      who: ['Pankki'],
      days: [3, 3],
      sums: { from: 900, to: 2400 },
      by: 'fee',
      account: '6100',
      habits: { new: 1 },
    },
  ],
}
