/** Sharing an amount out so that its parts add back to it. */

/**
 * Splits an amount in proportion to some weights. The cents that rounding down leaves over go where the most was cut
 * off, and of equals to the first.
 */
export function allocate(total: number, weights: number[]): number[] {
  // The product of two amounts is beyond what plain numbers hold exactly.
  const whole = weights.reduce((sum, weight) => sum + BigInt(weight), 0n)
  if (whole <= 0n) return weights.map(() => 0)
  const products = weights.map((weight) => BigInt(total) * BigInt(weight))
  const shares = products.map((product) => Number(product / whole))
  const left = total - shares.reduce((sum, share) => sum + share, 0)
  const mostCut = products
    .map((product, place) => ({ place, cut: product % whole }))
    .sort((one, other) => Number(other.cut - one.cut) || one.place - other.place)
  for (const { place } of mostCut.slice(0, left)) shares[place] = (shares[place] ?? 0) + 1
  return shares
}
