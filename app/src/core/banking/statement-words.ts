/** The words by which the banks of many countries head the columns of a statement, and say which way money went. */

/** In small letters without accents, and with one blank for all else: "Solde (€)" is "solde", and "Beløb" is "belob". */
export const plainWords = (text: string): string =>
  text
    .normalize('NFKD')
    .toLowerCase()
    .replace(/\p{M}/gu, '')
    .replace(/[øłđıßæ]/g, (letter) => WHOLE_LETTERS[letter] ?? '')
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim()

/** Letters whose accent is a part of them. */
const WHOLE_LETTERS: Record<string, string> = { ø: 'o', ł: 'l', đ: 'd', ı: 'i', ß: 'ss', æ: 'ae' }

const AMOUNT =
  /amount|value|betrag|umsatz|montant|bedrag|\bimport[eo]?\b|monto|\bvalor\b|kwota|castka|objem|\bsum(a|ma|me)?\b|osszeg|belopp|\bbelo[bp]\b|maara|tutar|iznos|znesek|ποσο|сумма|金額/
const OUT =
  /debit|debet|deebet|withdraw|money out|paid out|charge|outflow|spent|\bout$|\bdr\b|\bsoll\b|belastung|lastschrift|ausgang|ausgabe|uitgaven|\baf\b|depense|retrait|cargo|\bdebe\b|adeudo|retiro|gasto|egreso|saida|addebit|\bdare\b|uscit|obciaz|wydat|wyplat|vydaj|odchoz|terheles|kiadas|\bborc|uttag|utgift|\but\b|\botto\b|出金|引出|支払/
const IN =
  /credit|kre+dit|deposit|money in|paid in|inflow|received|\bin$|\bcr\b|\bhaben\b|gutschrift|eingang|einnahme|inkomsten|\bbij\b|recette|versement|abono|\bhaber\b|ingreso|entrada|accredit|\bavere\b|entrat|uznan|wplyw|wplat|prijem|prijmy|prichoz|jovairas|bevetel|alacak|insattning|innskudd|\binn\b|\bpano\b|入金|預入|預り/
const BALANCE =
  /balance|saldo|solde|\bsold\b|kontostand|egyenleg|zustatek|zostatok|likutis|atlikums|\bjaak\b|bakiye|\bstan\b|stanje|υπολοιπο|остаток|残高/
const FEE =
  /(?<!after )\bfees?\b|gebuhr|entgelt|\bfrais\b|commissi?on|comision|kosten|prowizja|poplat|avgift|gebyr|手数料/
/** Money that stands beside the amount, and is in another currency or a part of it only. */
const BESIDE =
  /foreign|\borig|local|instructed|exchange|\brate\b|kurs|cours|cambio|fremd|devis|\bvaluta\b|(?<!account )currency|vreemde|koers|tecaj|\btax\b|\bvat\b|mwst|steuer|shipping|insurance|\btips?\b|discount|refunded|cashback|reward|points|limit/

/** What a column of money is, as far as its heading tells. */
export type MoneyKind = 'net' | 'amount' | 'debit' | 'credit' | 'balance' | 'fee' | 'beside' | 'unnamed'

export function moneyKind(heading: string): MoneyKind {
  const words = plainWords(heading)
  // "Credit/Debit" is both, and so the amount itself.
  const [isOut, isIn] = [OUT.test(words), IN.test(words)]
  if (BALANCE.test(words)) return 'balance'
  if (FEE.test(words)) return 'fee'
  if (BESIDE.test(words)) return 'beside'
  // What is left of a payment when its fee has been taken off.
  if (/\bnet(t|to)?\b/.test(words)) return 'net'
  if (isOut !== isIn) return isOut ? 'debit' : 'credit'
  return isOut || (AMOUNT.test(words) && !/\bdat/.test(words)) ? 'amount' : 'unnamed'
}

/** Days that are not those of a movement. */
const OTHER_DAYS =
  /valoris|valuation|statement|period|\bdue\b|expir|\bexport|^(start|end|from|to|von|bis|du|au|date du|date au|desde|hasta)( date)?$/

export const isOtherDay = (heading: string): boolean => OTHER_DAYS.test(plainWords(heading))

/** Which way money went, from the account's side. */
export type Side = 'in' | 'out'

const SIDES: Record<Side, string> = {
  out: '-|d|s|t|debit|dbit|dr|db|debits|withdrawal|out|outgoing|money out|paid out|sent|outflow|expense|debet|af|soll|belastung|lastschrift|ausgang|uit|cargo|debe|adeudo|debito|retiro|egreso|gasto|saida|addebito|dare|uscita|obciazenie|wydatek|wyplata|wn|vydaj|odchozi|terheles|kimeno|kiadas|deebet|debets|debetas|borc|uttag|ut|otto|出金|引出|支払',
  in: '+|c|k|h|j|credit|crdt|cr|credits|deposit|in|incoming|money in|paid in|received|inflow|income|kredit|bij|haben|gutschrift|eingang|abono|haber|credito|ingreso|deposito|entrada|accredito|avere|entrata|uznanie|wplyw|wplata|ma|prijem|prichozi|jovairas|bejovo|bevetel|kreedit|kredits|kreditas|alacak|insattning|inn|pano|入金|預入',
}

const SIDE_OF = new Map(
  (['out', 'in'] as const).flatMap((side) => SIDES[side].split('|').map((word): [string, Side] => [word, side])),
)

/** What a cell says that holds nothing but the direction: "D", "Credit", "Af"; undefined for one that says something else. */
export const sideOf = (cell: string): Side | undefined => SIDE_OF.get(plainWords(cell) || cell.trim())

/** Rows that tell what the account stood at, and are no movement of it. */
const STANDINGS =
  /^((opening|closing|beginning|ending|starting|previous|final|initial|current|available|daily|ledger) balance|balance (brought |carried )?forward|(balance|total) (b|c) f|saldo (anterior|inicial|final|do dia|iniziale|finale|poczatkowe|koncowe|actual)|s a l d o|(anfangs|end|schluss)(saldo|bestand)|(alter|neuer) (konto)?(stand|saldo)|(begin|eind)saldo|solde (initial|final|precedent)|ancien solde|nouveau solde|nyito egyenleg|zaro egyenleg|turnover|apyvarta|kaive|apgrozijums|(likutis|atlikums) \p{L}+|(pocatecni|konecny) zustatek)$/u

export const tellsABalance = (description: string): boolean => STANDINGS.test(plainWords(description))
