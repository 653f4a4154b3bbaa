/** The program in a real window, for tests that use it as a person does. */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test as base } from 'vitest'
import { openProgram, type Program } from './open-program'

export { openProgram, type Program }

/** A test with a newly started program, which has no settings or companies yet. */
export const test = base.extend<{ program: Program }>({
  // biome-ignore lint/correctness/noEmptyPattern: the runner reads from the pattern that this needs nothing else
  program: async ({}, use) => {
    const home = mkdtempSync(join(tmpdir(), 'orvane-viziv-'))
    const program = await openProgram(home)
    await use(program)
    await program.quit()
    rmSync(home, { recursive: true, force: true })
  },
})
