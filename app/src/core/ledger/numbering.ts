/** The numbers of documents: a prefix, then a counter of at least four digits. */
import { type Books, getMeta, setMeta } from './books'

export interface NumberSeries {
  /** Names the series' two settings: "invoice" has `invoice_prefix` and `invoice_next`. */
  name: string
  /** Used while the company has no prefix of its own. */
  prefix: string
  first: number
}

/** The number that the series' next document will take. */
export const nextNumber = (db: Books, series: NumberSeries): string =>
  (getMeta(db, `${series.name}_prefix`) ?? series.prefix) + String(counter(db, series)).padStart(4, '0')

/** Takes the next number. Called where the document is written, so that one that fails leaves no gap. */
export function takeNumber(db: Books, series: NumberSeries): string {
  const number = nextNumber(db, series)
  setMeta(db, `${series.name}_next`, counter(db, series) + 1)
  return number
}

const counter = (db: Books, { name, first }: NumberSeries): number => Number(getMeta(db, `${name}_next`) ?? first)
