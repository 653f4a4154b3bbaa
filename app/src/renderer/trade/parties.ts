/** Whom a document is for, or from: choosing one of the customers or vendors, and what a new one is asked for. */
import { type Choice, comboField, notesField, numberField, textField, toast } from '../frame'

interface Parties<Party> {
  list(): Promise<Party[]>
  /** Asks for the first one; null when the person leaves it. */
  add(): Promise<number | null>
  /** What is said when there are none. */
  none: string
}

/** Without anybody yet there is nobody to write to: the first one is added on the way. */
export async function partiesToChoose<Party>(parties: Parties<Party>): Promise<Party[]> {
  const found = await parties.list()
  if (found.length) return found
  toast(parties.none, true)
  return (await parties.add()) ? partiesToChoose(parties) : []
}

/** Says whom a document is for. Nobody is billed for standing first: one of several has to be chosen. */
export function partyField(caption: string, parties: { id: number; name: string }[], chosen?: number) {
  const choices = parties.map(({ id, name }): Choice<number> => ({ value: id, words: name }))
  const only = parties.length === 1 ? parties[0]?.id : undefined
  return comboField(caption, choices, chosen ?? only, { placeholder: 'Type a name' })
}

export const partyFields = () => ({
  name: textField('Name'),
  email: textField('Email'),
  termsDays: numberField('Terms, days', 30),
  address: notesField('Address'),
})
