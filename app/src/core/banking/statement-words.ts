/** The words by which the banks of many countries head the columns of a statement, and say which way money went. */

/** In small letters without accents, and with one blank for all else: "Solde (€)" is "solde", and "Beløb" is "belob". */
export const plainWords = (text: string): string =>
  text
    .normalize('NFKD')
    .toLowerCase()
    .replace(/\p{M}/gu, '')
    .replace(/[øłđıßæ]/g, (letter) => WHOLE_LETTERS[letter] ?? '')
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .normalize()
    .trim()

/** Letters whose accent is a part of them. */
const WHOLE_LETTERS: Record<string, string> = { ø: 'o', ł: 'l', đ: 'd', ı: 'i', ß: 'ss', æ: 'ae' }

const AMOUNT =
  /amount|value|betrag|umsatz|montant|bedrag|\bimport[eo]?\b|monto|\bvalor\b|kwota|castka|objem|\bsum(a|ma|me)?\b|osszeg|belopp|\bbelo[bp]\b|maara|tutar|iznos|znesek|ποσο|сумма|金額|jumlah|金额|금액|^total$/
const OUT =
  /debit|debet|deebet|withdraw|money out|paid out|charge|outflow|spent|\bout$|\bdr\b|\bsoll\b|belastung|lastschrift|ausgang|ausgabe|uitgaven|\baf\b|depense|retrait|cargo|\bdebe\b|adeudo|retiro|gasto|egreso|saida|addebit|\bdare\b|uscit|obciaz|wydat|wyplat|vydaj|odchoz|terheles|kiadas|\bborc|uttag|utgift|\but\b|\botto\b|出金|引出|支払|isplata|\bbreme\b|дебит|расход|χρεωση|支出|출금/
const IN =
  /credit|kre+dit|deposit|money in|paid in|inflow|received|\bin$|\bcr\b|\bhaben\b|gutschrift|eingang|einnahme|inkomsten|\bbij\b|recette|versement|abono|\bhaber\b|ingreso|entrada|accredit|\bavere\b|entrat|uznan|wplyw|wplat|prijem|prijmy|prichoz|jovairas|bevetel|alacak|insattning|innskudd|\binn\b|\bpano\b|入金|預入|預り|\buplata|\bdobro\b|кредит|приход|πιστωση|預か|入出金|收入|입금/
const BALANCE =
  /balance|saldo|solde|\bsold\b|kontostand|egyenleg|zustatek|zostatok|likutis|atlikums|\bjaak\b|bakiye|\bstan\b|stanje|υπολοιπο|остаток|残高|\bbal\b|余额|잔액/
const FEE =
  /(?<!after )\bfees?\b|gebuhr|entgelt|\bfrais\b|commissi?on|comision|kosten|prowizja|poplat|avgift|gebyr|手数料/
/** Money that stands beside the amount, and is in another currency or a part of it only. */
const BESIDE =
  /foreign|\borig|local|instructed|exchange|\brate\b|kurs|cours|cambio|fremd|devis|\bvaluta\b|currency|vreemde|koers|tecaj|\btax\b|\bvat\b|mwst|steuer|shipping|insurance|\btips?\b|discount|refunded|cashback|reward|points|limit/

/** What the account itself gains: without the fee, and in its own currency. */
const OWN =
  /\bnet(t|to)?\b(?! sales)|account currency|billing amount|kontowahrung|kontovaluta|walu(cie|ta) rachunku|mene uctu|devise du compte|rekeningvaluta/

/** The codes of all currencies, as a part of an expression. */
export const CURRENCIES = `(?<!\\p{L})(${Intl.supportedValuesOf('currency').join('|')})(?!\\p{L})`
const IN_ONE_CURRENCY = new RegExp(CURRENCIES, 'u')

/** What a column of money is, as far as its heading tells. One that is "priced" names the currency of all its amounts. */
export type MoneyKind = 'own' | 'priced' | 'amount' | 'debit' | 'credit' | 'balance' | 'fee' | 'beside' | 'unnamed'

export function moneyKind(heading: string): MoneyKind {
  const words = plainWords(heading)
  // "Credit/Debit" is both, and so the amount itself.
  const [isOut, isIn] = [OUT.test(words), IN.test(words)]
  if (BALANCE.test(words)) return 'balance'
  if (FEE.test(words)) return 'fee'
  if (OWN.test(words)) return 'own'
  if (BESIDE.test(words)) return 'beside'
  if (isOut !== isIn) return isOut ? 'debit' : 'credit'
  if (!isOut && (!AMOUNT.test(words) || /\bdat/.test(words))) return 'unnamed'
  return IN_ONE_CURRENCY.test(heading) ? 'priced' : 'amount'
}

/** Days that are not those of a movement. */
const OTHER_DAYS =
  /valoris|valuation|statement|period|\bdue\b|expir|\bexport|^(start|end|from|to|von|bis|du|au|date du|date au|desde|hasta)( date)?$/

export const isOtherDay = (heading: string): boolean => OTHER_DAYS.test(plainWords(heading))

/** Words of languages in which the day stands before the month, as it does in all but American English. */
const DAY_FIRST =
  /\b(datum|dato|data|fecha|pvm|tarih|buchung|valuta|betrag|bedrag|belopp|belo[bp]|libelle|montant|solde|importe|importo|concepto|descrizione|descricao|historico|valor|saldo|kwota|opis|castka|osszeg|iznos|suma|summa|maara|tutar)\b/

export const isDayFirst = (heading: string): boolean => DAY_FIRST.test(plainWords(heading))

/** Which way money went, from the account's side. */
export type Side = 'in' | 'out'

const SIDES: Record<Side, string> = {
  out: '-|d|s|t|debit|dbit|dr|db|debits|withdrawal|out|outgoing|money out|paid out|sent|outflow|expense|debet|af|soll|belastung|lastschrift|ausgang|uit|cargo|debe|adeudo|debito|retiro|egreso|gasto|saida|addebito|dare|uscita|obciazenie|wydatek|wyplata|wn|vydaj|odchozi|terheles|kimeno|kiadas|deebet|debets|debetas|borc|uttag|ut|otto|出金|引出|支払|支出|출금',
  in: '+|c|k|h|j|credit|crdt|cr|credits|deposit|in|incoming|money in|paid in|received|inflow|income|kredit|bij|haben|gutschrift|eingang|abono|haber|credito|ingreso|deposito|entrada|accredito|avere|entrata|uznanie|wplyw|wplata|ma|prijem|prichozi|jovairas|bejovo|bevetel|kreedit|kredits|kreditas|alacak|insattning|inn|pano|入金|預入|收入|입금',
}

const SIDE_OF = new Map(
  (['out', 'in'] as const).flatMap((side) => SIDES[side].split('|').map((word): [string, Side] => [word, side])),
)

/** What a cell says that holds nothing but the direction: "D", "Credit", "Af"; undefined for one that says something else. */
export const sideOf = (cell: string): Side | undefined => SIDE_OF.get(plainWords(cell) || cell.trim())

/** What the account stood at, or what came together. */
const STANDINGS =
  /^((open(ing)?|clos(e|ing)|beginning|ending|starting|previous|final|initial|current|available|daily|ledger) balance|balance (brought |carried )?forward|balance (b|c) f|saldo (anterior|inicial|final|do dia|iniziale|finale|poczatkowe|koncowe|actual)|s a l d o|(anfangs|end|schluss)(saldo|bestand)|(alter|neuer) (kontostand|saldo)|(begin|eind)saldo|solde (initial|final|precedent)|(ancien|nouveau) solde|(nyito|zaro) egyenleg|turnover|apyvarta|kaive|apgrozijums|(likutis|atlikums) \p{L}+|(pocatecni|konecny) zustatek)$/u

const NEVER_HAPPENED =
  /^(declined|denied|failed|reverted|rejected|refused|cancell?ed|expired|abgelehnt|geweigerd|refuse|rechazad[ao]|rifiutat[ao]|odrzucon[ay])$/

/** A piece of each of these, since all the cells of a long file are slow to compare. */
const NO_MOVEMENT_PERHAPS =
  /bal|sald|sold|stand|bestand|a l d|egyen|turn|apyv|k[aä]ive|apgr|likut|atlik|z[uů]stat|declin|deni|fail|revert|reject|refus|cancel|expir|abgel|geweig|rechaz|rifiut|odrzuc/i

/** Why a row among the movements is none itself; undefined for one that is. */
export function whyNoMovement(cells: string[]): string | undefined {
  for (const cell of cells) {
    if (!NO_MOVEMENT_PERHAPS.test(cell)) continue
    const words = plainWords(cell)
    if (STANDINGS.test(words)) return 'it tells a balance, and no movement'
    if (NEVER_HAPPENED.test(words)) return `it is marked “${cell.trim()}”, so no money moved`
  }
  return undefined
}
