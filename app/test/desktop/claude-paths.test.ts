import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { claudeConfigPaths } from '../../src/desktop/claude-paths'

afterEach(() => vi.unstubAllEnvs())

test('Claude Desktop is looked for in its usual folder, its packages and its data folders', () => {
  vi.stubEnv('LOCALAPPDATA', undefined)
  const usual = claudeConfigPaths()
  expect(usual).toEqual([expect.stringMatching(/Claude.claude_desktop_config\.json$/)])

  const local = mkdtempSync(join(tmpdir(), 'orvane-claude-'))
  onTestFinished(() => rmSync(local, { recursive: true }))
  vi.stubEnv('LOCALAPPDATA', local)
  expect(claudeConfigPaths()).toEqual(usual)

  const packaged = join(local, 'Packages', 'CLAUDE_abc', 'LocalCache', 'Roaming', 'Claude')
  const data = join(local, 'Claude-Data', 'Claude-2')
  for (const folder of [packaged, data, join(local, 'Packages', 'Claude_empty'), join(local, 'Packages', 'Other')]) {
    mkdirSync(folder, { recursive: true })
  }
  const inside = [packaged, data].map((folder) => join(folder, 'claude_desktop_config.json'))
  expect(claudeConfigPaths()).toEqual([...usual, ...inside])
})
