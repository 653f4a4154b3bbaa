/** Works out what goods have cost as one would with a pile of cards: one card for each unit, with its own cost. */

/** What a paper did to one item, in whole units. */
export type Paper =
  | { brings: number; day: number; each: number }
  /**
   * Goods that a count has found come back if another had missed them. Others cost as much as those that are there, or
   * where nothing is, as much as the person has said.
   */
  | { finds: number; day: number; each: number }
  | { takes: number; day: number }
  /** Goods that a count has missed go as those came that another had found. */
  | { loses: number; day: number }
  /** Brings back what another has taken. */
  | { undoes: Paper; day: number }
  | { method: 'average' | 'fifo' }

interface Card {
  day: number
  cents: number
  isFound?: boolean
}

export interface Pile {
  cards: Card[]
  /** What each paper's goods have cost. */
  costs: Map<Paper, number[]>
  /** The units that were taken before they came. */
  missing: { by: Paper; place: number }[]
  /** What those had cost that counts have missed. */
  lost: number[]
}

const mean = (cents: number[]): number => cents.reduce((sum, each) => sum + each, 0) / (cents.length || 1)

/** Goes through papers in the order in which they were typed. */
export function sortCards(papers: Paper[]): Pile {
  const pile: Pile = { cards: [], costs: new Map(), missing: [], lost: [] }
  let isAverage = true
  for (const paper of papers) {
    if ('method' in paper) isAverage = paper.method === 'average'
    else if ('brings' in paper) bring(pile, paper.brings, { day: paper.day, cents: paper.each })
    else if ('finds' in paper) find(pile, paper)
    else if ('loses' in paper) lose(pile, paper, isAverage)
    else if ('takes' in paper) take(pile, paper, isAverage)
    else bringBack(pile, paper.undoes, paper.day)
  }
  return pile
}

function bring(pile: Pile, units: number, card: Card): void {
  for (let unit = 0; unit < units; unit++) {
    const gap = pile.missing.shift()
    if (gap) (pile.costs.get(gap.by) as number[])[gap.place] = card.cents
    else pile.cards.splice(pile.cards.findLastIndex(({ day }) => day <= card.day) + 1, 0, card)
  }
}

function take(pile: Pile, paper: Paper & { takes: number; day: number }, isAverage: boolean): void {
  if (isAverage) mix(pile, paper)
  const taken = pile.cards.splice(0, paper.takes).map(({ cents }) => cents)
  const cost = isAverage ? mean(taken) : 0
  const costs = Array.from({ length: paper.takes }, (_, place) => taken[place] ?? cost)
  pile.costs.set(paper, costs)
  for (let place = taken.length; place < paper.takes; place++) pile.missing.push({ by: paper, place })
}

function find(pile: Pile, { finds, day, each: said }: { finds: number; day: number; each: number }): void {
  const each = pile.cards.length ? mean(pile.cards.map((card) => card.cents)) : said
  const again = pile.lost.splice(-finds, finds)
  const cents = mean([...again, ...Array.from({ length: finds - again.length }, () => each)])
  bring(pile, finds, { day, cents, isFound: true })
}

function lose(pile: Pile, { loses, day }: { loses: number; day: number }, isAverage: boolean): void {
  const costs: number[] = []
  for (let place = pile.cards.length - 1; place >= 0 && costs.length < loses; place--) {
    const card = pile.cards[place]
    if (card?.isFound && card.day <= day) costs.push(...pile.cards.splice(place, 1).map(({ cents }) => cents))
  }
  const others = { takes: loses - costs.length, day }
  const there = Math.min(others.takes, pile.cards.length)
  if (others.takes) take(pile, others, isAverage)
  costs.push(...(pile.costs.get(others) ?? []).slice(0, there))
  pile.lost.push(...costs.map(() => mean(costs)))
}

/** Gives all that had come by the day the same cost. If that is too little, everything. */
function mix(pile: Pile, { day, takes }: { day: number; takes: number }): void {
  const arrived = pile.cards.filter((card) => card.day <= day).length
  const mixed = pile.cards.slice(0, arrived < takes ? undefined : arrived)
  const cents = mean(mixed.map((card) => card.cents))
  pile.cards.splice(0, mixed.length, ...mixed.map(() => ({ day: 0, cents })))
}

function bringBack(pile: Pile, paper: Paper, day: number): void {
  const gaps = new Set(pile.missing.filter(({ by }) => by === paper).map(({ place }) => place))
  const back = (pile.costs.get(paper) ?? []).filter((_, place) => !gaps.has(place))
  pile.missing = pile.missing.filter(({ by }) => by !== paper)
  pile.costs.delete(paper)
  bring(pile, back.length, { day, cents: mean(back) })
}
