/** Lets the services that the program asks give broken answers, thousands of times. */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createApi } from '../../src/api'
import type { Books } from '../../src/core/ledger/books'
import { chance, FIRST_DAY, LAST_DAY } from '../chance'
import { hostWith, SECRETS } from '../host'
import { unsound } from '../soundness'
import { spoiltRecord } from '../spoiling'

const by = chance(5)
/** Whether Stripe says in every answer that there are more results, without an end. */
let isEndless = false
const anyId = () => `id-${by.below(1e6)}`

const movement = (amountCents: number, more = {}) => ({
  id: anyId(),
  date: '2025-03-01',
  amountCents,
  description: 'Ann',
  ...more,
})

/** The correct answers of the services, by a part of the address that is asked. */
const ANSWERS: Record<string, () => object> = {
  'bank/sync': () => ({ transactions: by.some(() => movement(-100, { account: 'current' })), removed: ['gone'] }),
  'card/sync': () => ({
    movements: [movement(900, { feeCents: 30 }), movement(-500, { kind: 'payout' })],
    cursor: '2',
    balanceCents: 400,
    reports: { fees: true, payouts: true },
  }),
  '/start': () => ({ url: 'https://squareup.com/oauth2/authorize' }),
  'share/create': () => ({ id: anyId() }),
  'inbox/waiting': () => ({ receipts: [{ id: 'r-1' }, { id: 'r-2' }] }),
  'checkout/sessions': () => ({
    data: [
      {
        id: anyId(),
        payment_status: 'paid',
        created: 1_740_000_000,
        amount_total: 100,
        payment_intent: 'pi_1',
        customer_details: { email: 'ann@example.com' },
      },
    ],
    has_more: isEndless,
  }),
  payment_intents: () => ({ latest_charge: { balance_transaction: { id: anyId(), fee: 3 } } }),
  'v1/p': () => ({ id: anyId(), url: 'https://buy.stripe.com/1' }),
}

test('whatever a service answers, the books take what can be read, and a person is told of the rest', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'hostile-answers-'))
  let isHostile = false
  const service = async (address: unknown) => {
    const [, answer] = Object.entries(ANSWERS).find(([part]) => String(address).includes(part)) ?? []
    return Response.json(isHostile ? spoiltRecord(answer?.(), by) : (answer?.() ?? {}))
  }
  const services = { fetch: service as typeof fetch, secrets: SECRETS, openExternal: async () => {} }
  const api = createApi(hostWith({ chooseFolder: async () => folder, ...services }))
  const ask = <Data>(name: string, payload?: object) => api.call(name, payload) as Promise<Data>
  await ask('company:new')
  const db = api.db as Books
  db.pragma('synchronous = OFF')
  await ask('cloud:settings', { endpoint: 'https://services.example' })
  await ask('bank:link', { itemId: 'item', plaidAccount: 'current', accountCode: '1000' })
  await ask('card:link', { processor: 'square' })
  await ask('phone:pair')
  await ask('pay:setKey', { key: 'rk_1' })
  const customerId = await ask('customers:create', { name: 'Ann' })
  const lines = [{ description: 'Work', unitPrice: 100_000, revenueAccountCode: '4000' }]
  for (let count = 0; count < 20; count++) {
    const id = await ask<number>('invoices:create', { customerId, issueDate: FIRST_DAY, lines })
    await ask('invoices:issue', { id })
  }

  isHostile = true
  const faults = new Set<string>()
  for (let times = 0; times < 3000; times++) {
    const [name, payload] = by.pick([
      ['bank:sync', { linkId: 1 }],
      ['card:sync', { linkId: 1 }],
      ['card:squareStart', {}],
      ['phone:take', {}],
      ['share:create', { asOf: LAST_DAY }],
      ['pay:link', { invoiceId: 1 + by.below(20) }],
      ['pay:check', {}],
    ] as const)
    await ask(name, payload).catch(({ name: kind, message }: Error) => {
      // "What was sent for it" blames the person's input, but here the service's answer is at fault.
      if (kind !== 'Error' || message.includes('what was sent for it')) faults.add(`${name}: ${message}`)
    })
  }
  expect([...faults]).toEqual([])
  expect(unsound(db)).toEqual([])

  isHostile = false
  isEndless = true
  await ask('invoices:create', { customerId, issueDate: FIRST_DAY, lines })
  await ask('invoices:issue', { id: 21 })
  await ask('pay:link', { invoiceId: 21 })
  const { problems } = await ask<{ problems: object[] }>('pay:check')
  expect(problems).toContainEqual(
    expect.objectContaining({ why: 'Stripe gave an answer that cannot be read. Try again in a minute.' }),
  )
  for (const name of ['share:list', 'import:queue', 'import:rows', 'card:checks', 'pay:waiting', 'pay:tieBack']) {
    await ask(name, { asOf: LAST_DAY })
  }
  api.closeCompany()
  rmSync(folder, { recursive: true })
})
