/** Finds the customers or the vendors of a company by the names in an imported file. */
import { keyOf } from './iif-accounts'

interface Person {
  id: number
  name: string
}

export class People {
  /** The names that were added during the import. */
  readonly created: string[] = []
  readonly #ids: Map<string, number>

  /** Of two people with the same name, the last in `known` is found. */
  constructor(
    known: Person[],
    readonly create: (name: string) => number,
  ) {
    // Exact names take precedence over similar ones.
    this.#ids = new Map([
      ...known.map(({ id, name }) => [keyOf(name), id] as const),
      ...known.map(({ id, name }) => [name, id] as const),
    ])
  }

  idOf(name: string): number | undefined {
    return this.#ids.get(name) ?? this.#ids.get(keyOf(name))
  }

  add({ id, name }: Person): void {
    this.#ids.set(name, id).set(keyOf(name), id)
    this.created.push(name)
  }
}
