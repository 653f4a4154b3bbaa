/** Finds the customers or the vendors of a company by the names in an imported file. */
import { comparedName } from './iif-accounts'

interface Person {
  id: number
  name: string
}

export class People {
  /** The names that were added during the import. */
  readonly created: string[] = []
  readonly #ids = new Map<string, number>()
  #lastId = 0

  /** `after` gives the people with higher ids than one. Of two with the same name, the last is found. */
  constructor(
    readonly after: (id: number) => Person[],
    readonly create: (name: string) => number,
  ) {}

  idOf(name: string): number | undefined {
    return this.#known(name) ?? (this.#learn() ? this.#known(name) : undefined)
  }

  #known(name: string): number | undefined {
    return this.#ids.get(name) ?? this.#ids.get(comparedName(name))
  }

  /** Looks for people who were added since, by this import or by others who work meanwhile. */
  #learn(): boolean {
    const added = this.after(this.#lastId)
    for (const { id, name } of added) {
      this.#ids.set(comparedName(name), id)
      this.#lastId = Math.max(this.#lastId, id)
    }
    // Exact names take precedence over similar ones.
    for (const { id, name } of added) this.#ids.set(name, id)
    return added.length > 0
  }
}
