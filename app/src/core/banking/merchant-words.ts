/** The words of a description that tell who was paid or who has paid, as two descriptions of one movement share them. */

/** What banks and card processors write before every merchant, and small words. */
const NOISE = new Set(
  `pos purchase payment debit credit card visa mastercard amex txn transaction ref reference auth authorisation
   authorization pending online www com inc llc ltd the and of at on to for sq sumup paypal tst store shop no nr`.split(
    /\s+/,
  ),
)

/** The words that tell a merchant: no numbers, and nothing that stands in every row. */
export const words = (text: string): string[] =>
  partsOf(text).filter((word) => word.length > 2 && !NOISE.has(word) && !/^\d+$/.test(word))

/** Those of another text that this one has too. */
export function sharedWords(text: string, other: string): string[] {
  const known = new Set(words(text))
  return [...new Set(words(other))].filter((word) => known.has(word))
}

/** Whether a text has a number in it, however the bank has set it: "INV-1007" in "MILLER INV 001007". */
export function mentions(text: string, number: string): boolean {
  const known = new Set(partsOf(text).map(withoutZeros))
  const parts = partsOf(number).map(withoutZeros)
  return parts.length > 0 && parts.every((part) => known.has(part))
}

const withoutZeros = (part: string): string => part.replace(/^0+(?=\d)/, '')

const partsOf = (text: string): string[] => text.toLowerCase().match(/[a-z\d]+/g) ?? []
