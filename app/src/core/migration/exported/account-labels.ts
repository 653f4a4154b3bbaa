/** Separates the number of an account from its name, for reports that print both in one cell. */

export interface AccountLabel {
  /** Empty where the report has none. */
  code: string
  /**
   * For a sub-account with all its parents, such as "Vehicles:Truck", since two parents may have children of the same
   * name.
   */
  name: string
}

/** Longer than any label. Looking for a number in a text without end would take hours. */
const LABEL_MAX = 1000

/**
 * Reads a label such as "1200 · Accounts Receivable". In "1500 · Vehicles:1510 · Truck" the parents have numbers too;
 * the last one counts.
 */
export function splitAccountLabel(label: string): AccountLabel {
  const whole = label.trim()
  const [, first = '', name] = (whole.length <= LABEL_MAX && /^(\d[\d.-]*)\s*[·•*:\-\s]\s*(\S.*)$/s.exec(whole)) || []
  if (name === undefined) return { code: '', name: whole }
  const [parent, ...below] = name.split(':').map((part) => /^(?:(\d[\d.-]*)\s*[·•*]\s*)?(.*)$/s.exec(part.trim()) ?? [])
  const isNumbered = below.some(([, code]) => code)
  return {
    code: (isNumbered ? (below.at(-1)?.[1] ?? '') : first).replace(/[.-]+$/, ''),
    name: isNumbered ? [parent, ...below].map((part) => part?.[2]).join(':') : name,
  }
}
