/** Whom a document is for, or from: choosing one of the customers or vendors, and what a new one is asked for. */
import { type Choice, comboField, emailField, notesField, numberField, textField, toast } from '../frame'

interface Party {
  id: number
  name: string
}

/** The customers, or the vendors. */
export interface Parties<One extends Party> {
  list(): Promise<One[]>
  /** Asks for a new one; null when the person leaves it. */
  add(name?: string): Promise<number | null>
  /** Whether the person may add one. */
  mayAdd(): boolean
  /** What is said when there are none. */
  none: string
}

/** Without anybody yet there is nobody to write to: the first one is added on the way. */
export async function partiesToChoose<One extends Party>(parties: Parties<One>): Promise<One[]> {
  const found = await parties.list()
  if (found.length) return found
  toast(parties.none, true)
  return (await parties.add()) ? partiesToChoose(parties) : []
}

/**
 * Says whom a document is for. Nobody is billed for standing first: one of several has to be chosen. Whoever is missing is
 * added on the way, and stands among the found ones from then on.
 */
export function partyField<One extends Party>(caption: string, parties: Parties<One>, found: One[], chosen?: number) {
  const choiceOf = ({ id, name }: Party): Choice<number> => ({ value: id, words: name })
  const add = async (name: string) => {
    const id = await parties.add(name)
    const added = (await parties.list()).find((party) => party.id === id)
    if (!added) return null
    found.push(added)
    return choiceOf(added)
  }
  const only = found.length === 1 ? found[0]?.id : undefined
  return comboField(caption, found.map(choiceOf), chosen ?? only, {
    placeholder: 'Type a name',
    add: parties.mayAdd() ? add : undefined,
  })
}

export const partyFields = (name = '') => ({
  name: textField('Name', name),
  email: emailField('Email'),
  termsDays: numberField('Terms, days', 30),
  address: notesField('Address'),
})
