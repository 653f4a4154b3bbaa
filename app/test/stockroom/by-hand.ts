/** Works out what goods have cost as one would with a pile of cards: one card for each unit, with its own cost. */

/** What a paper did to one item, in whole units. */
export type Paper =
  | { brings: number; day: number; each: number }
  /** Goods that a count has found cost as much as those that are there. */
  | { finds: number; day: number }
  | { takes: number; day: number }
  /** Brings back what another has taken. */
  | { undoes: Paper; day: number }
  | { method: 'average' | 'fifo' }

interface Card {
  day: number
  cents: number
}

export interface Pile {
  cards: Card[]
  /** What each paper's goods have cost. */
  costs: Map<Paper, number[]>
  /** The units that were taken before they came. */
  missing: { by: Paper; place: number }[]
}

const mean = (cents: number[]): number => cents.reduce((sum, each) => sum + each, 0) / (cents.length || 1)

/** Goes through papers in the order in which they were typed. */
export function sortCards(papers: Paper[]): Pile {
  const pile: Pile = { cards: [], costs: new Map(), missing: [] }
  let isAverage = true
  for (const paper of papers) {
    if ('method' in paper) isAverage = paper.method === 'average'
    else if ('brings' in paper) bring(pile, paper.brings, { day: paper.day, cents: paper.each })
    else if ('finds' in paper)
      bring(pile, paper.finds, { day: paper.day, cents: mean(pile.cards.map((card) => card.cents)) })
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
