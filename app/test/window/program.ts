/** The program in a real window, for tests that use it as a person does. */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test as base } from 'vitest'
import { openProgram, type Program } from './open-program'

export { openProgram, type Program }

interface Programs {
  /** The program, which most tests of a file share: each makes a company of its own in it. */
  program: Program
  /** A program newly opened on a computer that has never seen it: for its first screen, its end, and its settings. */
  newProgram: Program
  open: OpenPrograms
}

/** The one program that is open for the tests of a file. Two windows would cover each other. */
class OpenPrograms {
  program?: Program

  async start(): Promise<Program> {
    await this.end()
    this.program = await openProgram(mkdtempSync(join(tmpdir(), 'orvane-viziv-')))
    return this.program
  }

  async end(): Promise<void> {
    const { program } = this
    if (!program) return
    delete this.program
    await program.quit()
    rmSync(program.home, { recursive: true, force: true })
  }
}

/** A test that is handed the program. */
export const test = base.extend<Programs>({
  open: [
    // biome-ignore lint/correctness/noEmptyPattern: the runner reads from the pattern that this needs nothing else
    async ({}, use) => {
      const open = new OpenPrograms()
      await use(open)
      await open.end()
    },
    { scope: 'file' },
  ],
  program: async ({ open, task, onTestFailed }, use) => {
    const program = open.program ?? (await open.start())
    program.prepare(join(program.home, task.id))
    // What a failed test has left half done, or still does, would spoil the next.
    onTestFailed(() => open.end())
    await use(program)
    // Where people sign in, not everybody may leave the books for others.
    if ((await program.ask('users:needed')).shared) await open.end()
  },
  newProgram: async ({ open }, use) => {
    await use(await open.start())
    await open.end()
  },
})
