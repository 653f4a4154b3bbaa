import Ajv from 'ajv'
import { expect, test } from 'vitest'
import { createApi } from '../../src/api'
import { needs } from '../../src/core/access/operations'
import { mcpTools, openAiTools, schemaFor } from '../../src/core/assistants/tool-definitions'
import { narrow, TOOLS, toolNamed, toolSummary } from '../../src/core/assistants/tools'
import { scopesOfRole } from '../../src/core/local-api/scopes'
import { hostWith } from '../host'

const payloadOf = (tool: string, sent: unknown) => {
  const found = toolNamed(tool)
  if (!found) throw new Error(tool)
  return narrow(found, sent, '2026-03-31')
}

test('every tool has an operation that the key of an AI app may run, and a schema that a client can compile', () => {
  const { API } = createApi(hostWith())
  const granted = [...scopesOfRole('bookkeeper'), 'reports.write']
  const ajv = new Ajv({ strict: true, strictTypes: true })
  for (const tool of TOOLS) {
    expect([tool.name, API[tool.op] !== undefined]).toEqual([tool.name, true])
    expect(granted).toContain(needs(tool.op))
    expect(needs(tool.op)?.endsWith('.write')).toBe(tool.writes)
    const schema = schemaFor(tool)
    expect(ajv.compile(schema)).toBeTypeOf('function')
    expect(Object.keys(schema.properties ?? {})).toEqual(expect.arrayContaining([...(schema.required ?? [])]))
  }
  const lists = [toolSummary(), mcpTools(), openAiTools().map((tool) => tool.function)]
  const [names] = lists.map((list) => list.map(({ name }) => name))
  for (const list of lists) expect(list.map(({ name }) => name)).toEqual(names)
  expect([names?.length, names?.[0], TOOLS.filter(({ writes }) => writes).length]).toEqual([
    40,
    'where_things_stand',
    16,
  ])
  expect(
    mcpTools()
      .filter(({ annotations }) => annotations.destructiveHint)
      .map(({ name }) => name),
  ).toEqual(['edit_entry', 'void_entry'])
})

test('an operation gets what its tool declares, under its own words, and never what else was sent', () => {
  expect(payloadOf('post_entry', { date: 'd', lines: [], source: 'payroll', reversesId: 4 })).toEqual({
    date: 'd',
    lines: [],
  })
  expect(payloadOf('record_payment', { invoiceId: 1, accountCode: '1010', memo: 'Cheque 7' })).toEqual({
    invoiceId: 1,
    depositAccountCode: '1010',
    reference: 'Cheque 7',
  })
  expect(payloadOf('income_statement', { from: '2026-01-01' })).toEqual({ from: '2026-01-01', to: '2026-03-31' })
  expect(payloadOf('balance_sheet', 'today')).toEqual({ asOf: '2026-03-31' })
  expect(payloadOf('balance_sheet', { asOf: null })).toEqual({ asOf: null })
  expect(payloadOf('trial_balance', null)).toEqual({})
  expect([toolNamed('Post_Entry'), toolNamed('post'), toolNamed('constructor')]).toEqual([
    undefined,
    undefined,
    undefined,
  ])
})
