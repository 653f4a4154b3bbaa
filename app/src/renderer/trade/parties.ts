/** The field for choosing a customer or a vendor, and the fields for adding one. */
import { type Choice, comboField, emailField, notesField, numberField, textField, toast } from '../frame'

interface Party {
  id: number
  name: string
}

/** What the field needs to know about customers or vendors. */
export interface Parties<One extends Party> {
  list(): Promise<One[]>
  /** Opens the dialog that adds one. Resolves with null when the person cancels. */
  add(name?: string): Promise<number | null>
  /** Whether the person has the right to add one. */
  mayAdd(): boolean
  /** The notice when there are none yet, above the dialog that adds one. */
  none: string
}

/** Loads the customers or vendors. If there are none, the dialog for adding one opens first. */
export async function partiesToChoose<One extends Party>(parties: Parties<One>): Promise<One[]> {
  const found = await parties.list()
  if (found.length) return found
  toast(parties.none)
  return (await parties.add()) ? partiesToChoose(parties) : []
}

/**
 * The field for the customer or vendor of a document. If there are several, none is preselected, so that nobody is
 * billed by accident. With null, not even a single one is. One that is added here also appears in `found`.
 */
export function partyField<One extends Party>(
  caption: string,
  parties: Parties<One>,
  found: One[],
  chosen?: number | null,
) {
  const choiceOf = ({ id, name }: Party): Choice<number> => ({ value: id, words: name })
  const add = async (name: string) => {
    // Somebody else may have added this one since the form was opened.
    const known = (await parties.list()).find((party) => party.name.toLowerCase() === name.toLowerCase())
    const id = known?.id ?? (await parties.add(name))
    const added = (await parties.list()).find((party) => party.id === id)
    if (!added) return null
    found.push(added)
    return choiceOf(added)
  }
  const only = found.length === 1 ? found[0]?.id : undefined
  return comboField(caption, found.map(choiceOf), chosen === undefined ? only : chosen, {
    placeholder: chosen === null ? 'None' : 'Type a name',
    add: parties.mayAdd() ? add : undefined,
  })
}

export const partyFields = (name = '') => ({
  name: textField('Name', name),
  email: emailField('Email'),
  termsDays: numberField('Terms, days', 30),
  address: notesField('Address'),
})
