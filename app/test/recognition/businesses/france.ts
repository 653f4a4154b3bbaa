/** A café and a judo club in Lyon, and their bank. */
import type { Bank, Business, Stream } from '../business'

/**
 * Describes two businesses that share one bank, as plain data built when the module loads. Small
 * functions and constants make the streams that both need, and each business puts them beside its
 * own. The file has a single text column, so no text here has a bar, and separate columns for
 * money out and in take the place of words for the sides. Some texts, such as "VIREMENT SEPA
 * RECU", name neither payer nor number, which leaves only sum and day to go by. The holidays all
 * fall on weekdays: one working day after Thursday 30 April is Monday 4 May.
 */
const BANK: Bank = {
  capitals: true,
  isPlain: true,
  holidays: ['2026-04-06', '2026-05-01', '2026-05-08', '2026-05-14', '2026-05-25'],
  towns: ['Lyon', 'Villeurbanne'],
  file: {
    columns: { Date: 'day', Libellé: 'text', Débit: 'out', Crédit: 'in' },
    dates: 'DD/MM/YYYY',
    separator: ';',
    decimal: ',',
  },
  writes: { numbers: 0.4, typos: 0.06, as: ['facture {number}', 'cotisation {party}', 'F{number}'] },
  says: {
    'transfer in': {
      days: [0, 1],
      texts: ['VIR RECU {name 20} {for}', 'VIR INST RE {digits 9} DE {name 22} MOTIF {for}', 'VIREMENT SEPA RECU'],
    },
    'transfer out': { days: [0, 1], texts: ['VIR SEPA EMIS {name 20} {for}', 'VIREMENT EMIS WEB {name 18}'] },
    'direct debit': {
      days: [0, 1],
      texts: ['PRLV SEPA {name 20} {same 10}', 'PRELEVEMENT EUROPEEN {digits 9} DE {name 16}'],
    },
    'cheque out': { days: [3, 15], texts: ['CHEQUE {cheque}', 'CHQ. N.{cheque}'] },
    deposit: {
      days: [0, 1],
      texts: [
        'VERSEMENT ESPECES {town} PART DIEU GAB {same 4}',
        'VRST ESPECES AGENCE {same 5}',
        'REMISE CHEQUES {digits 6}',
      ],
    },
    'debit card': { days: [1, 3], texts: ['CB {name 18} {day}', 'PAIEMENT CB {name 16} {town}'] },
    payout: { days: [0, 1], texts: ['REMISE CB {digits 7} TPE {same 6}'] },
    fee: { days: [0, 0], texts: ['FRAIS TENUE DE COMPTE', 'COTISATION JAZZ PRO'] },
    wages: { days: [0, 0], texts: ['VIR SALAIRES {digits 5}'] },
    loan: { days: [0, 0], texts: ['ECHEANCE PRET {same 9}'] },
  },
}

/** What is sold for cash each day, and brought to the bank but for some change. */
const till = (every: number, most: number, keeps: number, account: string): Stream => ({
  what: 'takings',
  kind: 'cash from the till',
  who: ['Caisse'],
  every: 1,
  sums: { from: most / 4, to: most, step: 5 },
  by: 'deposit',
  account,
  habits: { slip: 1 },
  terms: [0, 0],
  payout: { every, keeps: [0, keeps], isCash: true },
})

/**
 * Purchases that nobody records, since `new` is the only habit: the bank's row is the first that
 * the books hear of them. `often` is for all the shops together, so 14 with four shops is 14 a
 * month and not 56.
 */
const bought = (who: string[], often: number): Stream => ({
  what: 'entry',
  who,
  often,
  sums: { from: 350, to: 24_000 },
  by: 'debit card',
  account: '6400',
  habits: { new: 1 },
})

/**
 * Both businesses hold this same object, so a change for one changes the other. Day 28 exists in
 * every month. When it falls on a weekend, the bank shows it on the next working day: Saturday 28
 * March becomes Monday 30 March.
 */
const FEES: Stream = {
  what: 'entry',
  who: ['Banque'],
  days: [28, 28],
  sums: { of: [1290] },
  by: 'fee',
  account: '6100',
  habits: { new: 1 },
}

/**
 * `keeps` is in hundredths of a percent: the terminal's 130 to 180 take 650 to 900 cents from
 * takings of 50 000, while up to a quarter of the cash stays behind. The loan and the fee both
 * have "Banque" as their party but belong to different accounts, so the name alone does not settle
 * where the money goes.
 */
export const café: Business = {
  name: 'a café in Lyon',
  from: '2026-03-01',
  months: 3,
  opening: 1_240_000,
  statements: { every: 'month', again: 0, after: [2, 9] },
  bank: BANK,
  money: [
    till(7, 52_000, 2500, '4000'),
    {
      what: 'takings',
      kind: 'typed card takings',
      who: ['Terminal'],
      every: 1,
      sums: { from: 21_000, to: 96_000 },
      by: 'payout',
      account: '4000',
      habits: { slip: 1 },
      terms: [0, 0],
      payout: { every: 1, keeps: [130, 180] },
    },
    {
      what: 'bill',
      who: ['Boulangerie Morel', 'Torréfaction Richard', 'Halles de Lyon', 'Fromagerie Girard', 'Primeur Bellecour'],
      often: 14,
      sums: { from: 4500, to: 78_000 },
      by: ['transfer out', 'direct debit', 'cheque out'],
      account: '5000',
      habits: { prompt: 3, late: 2, typed: 2, open: 3 },
    },
    {
      what: 'invoice',
      who: ['Étude Notaires Simon', 'Lycée Ampère', 'Agence Moreau'],
      often: 4,
      sums: { of: [12_000, 18_000, 24_000, 36_000] },
      by: 'transfer in',
      account: '4100',
      habits: { prompt: 1, late: 1, typed: 1, open: 3 },
    },
    {
      what: 'entry',
      who: ['Régie Bellecour'],
      days: [2, 5],
      sums: { of: [165_000] },
      by: 'transfer out',
      account: '6600',
      memo: 'Loyer {month}',
      habits: { journal: 1, recurring: 1 },
    },
    {
      what: 'entry',
      kind: 'loan',
      who: ['Banque'],
      days: [15, 15],
      sums: { of: [41_250] },
      by: 'loan',
      account: '2700',
      habits: { new: 1 },
    },
    bought(['Leroy Bricolage', 'Total Énergies', 'La Poste', 'Orange'], 14),
    FEES,
  ],
}

/**
 * Both lists must keep 15 names, because the members are built with a written-out 15: a sixteenth
 * would never be used, and a missing one would put "undefined" into a name.
 */
const FIRST = 'Marie Jean Claire Luc Sophie Paul Anne Marc Julie Hugo Emma Louis Léa Noé Alice'.split(' ')
/**
 * Each further block of 15 members repeats the first names but moves the surnames on by one, so
 * members 0, 15 and 30 are Marie Martin, Marie Bernard and Marie Dubois. All 45 full names differ,
 * though every part of them occurs three times.
 */
const LAST =
  'Martin Bernard Dubois Moreau Laurent Simon Michel Lefebvre Leroy Roux David Bertrand Morel Fournier Girard'.split(
    ' ',
  )

/** Some have a name in common with many others, as in any club. */
const MEMBERS = Array.from(
  { length: 45 },
  (_, at) => `${FIRST[(at * 4) % 15]} ${LAST[(at * 7 + Math.floor(at / 15)) % 15]}`,
)

/**
 * A base that is not used alone: it has no `often`, which each use adds. Uses spread it first and
 * then set their own fields, as the other order would undo them.
 */
const dues: Stream = {
  what: 'invoice',
  who: MEMBERS,
  sums: { of: [9000, 9000, 18_000] },
  by: 'transfer in',
  account: '4000',
  terms: [5, 50],
  habits: { open: 5, late: 1, typed: 1 },
}

/**
 * The last ten members pay for the first ten as well: Paul Lefebvre, at 35, also pays for Marie
 * Martin, at 0, so the surnames do not show the link. Grants come by the same kind of transfer as
 * dues, but are at least 36 000, twice the highest dues.
 */
export const judo: Business = {
  name: 'a judo club in Lyon',
  from: '2026-03-01',
  months: 3,
  opening: 640_000,
  statements: { every: 'month', again: 0, after: [2, 9] },
  bank: BANK,
  money: [
    { ...dues, kind: 'dues by transfer', often: 14, bankNames: { [MEMBERS[3] ?? '']: 'Patrick Garnier' } },
    {
      ...dues,
      kind: 'cheques and cash',
      who: MEMBERS.slice(10, 35),
      often: 8,
      by: 'deposit',
      habits: { slip: 1 },
    },
    {
      ...dues,
      kind: 'for both children',
      who: MEMBERS.slice(35),
      often: 1.5,
      sums: { of: [9000] },
      habits: { open: 1 },
      alsoFor: Object.fromEntries(MEMBERS.slice(35).map((name, at) => [name, MEMBERS[at] ?? ''])),
    },
    {
      what: 'entry',
      isIn: true,
      kind: 'grants',
      who: ['Ville de Lyon', 'Métropole de Lyon'],
      often: 0.7,
      sums: { of: [36_000, 45_000, 90_000] },
      by: 'transfer in',
      account: '4900',
      forWhat: ['SUBVENTION'],
      habits: { new: 1 },
    },
    till(14, 6000, 1500, '4100'),
    {
      what: 'bill',
      who: ['Sports Confluence', 'Fédération de judo', 'Assurances du Rhône'],
      often: 3,
      sums: { from: 3000, to: 50_000, step: 10 },
      by: ['transfer out', 'direct debit', 'cheque out'],
      account: '6400',
      habits: { prompt: 2, late: 1, typed: 2, open: 3 },
    },
    bought(['Librairie Ampère', 'Gare Part-Dieu', 'La Poste'], 5),
    FEES,
  ],
}
