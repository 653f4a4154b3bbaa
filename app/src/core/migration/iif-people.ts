/** The customers or the vendors of a company by the names that other programs have for them. */
import { keyOf } from './iif-accounts'

interface Person {
  id: number
  name: string
}

export class People {
  /** The names of those who were added since. */
  readonly created: string[] = []
  readonly #ids: Map<string, number>

  /** Of two with one name, the last is found. */
  constructor(
    known: Person[],
    readonly create: (name: string) => number,
  ) {
    // Whoever has just that name comes before those whose name is only like it.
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
