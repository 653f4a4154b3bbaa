/** Tells the number of an account from its name where a report prints both as one. */

export interface AccountLabel {
  /** Empty where none is printed. */
  code: string
  /** The whole path of a sub-account: two parents may each have a child of one name. */
  name: string
}

/** Reads "1200 · Accounts Receivable". With numbers, parents have theirs too: "1500 · Vehicles:1510 · Truck". */
export function splitAccountLabel(label: string): AccountLabel {
  const [, first = '', name] = /^(\d[\d.-]*)\s*[·•*:\-\s]\s*(\S.*)$/s.exec(label.trim()) ?? []
  if (name === undefined) return { code: '', name: label.trim() }
  const [parent, ...below] = name.split(':').map((part) => /^(?:(\d[\d.-]*)\s*[·•*]\s*)?(.*)$/s.exec(part.trim()) ?? [])
  const isNumbered = below.some(([, code]) => code)
  return {
    code: (isNumbered ? (below.at(-1)?.[1] ?? '') : first).replace(/[.-]+$/, ''),
    name: isNumbered ? [parent, ...below].map((part) => part?.[2]).join(':') : name,
  }
}
