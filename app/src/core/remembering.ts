/** Makes a function that remembers what it has found for each text. Once these are too many, it begins anew. */
export function remembering<Found>(find: (text: string) => Found, most = 20_000): (text: string) => Found {
  const known = new Map<string, Found>()
  return (text) => {
    const before = known.get(text)
    if (before !== undefined) return before
    if (known.size >= most) known.clear()
    const found = find(text)
    known.set(text, found)
    return found
  }
}
