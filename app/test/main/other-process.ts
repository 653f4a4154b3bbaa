/**
 * A computer of the office that runs in a process of its own, so that it can write at the same time as others, and
 * crash.
 */
import { type ChildProcess, fork } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { build } from 'esbuild'

const root = join(import.meta.dirname, '../../..')

/**
 * Builds and starts the other process. `folder` is for its temporary files. It ends together with this process. One that
 * starts again with the same `configDir` is the same computer.
 */
export async function startProcess(machine: string, folder: string, configDir?: string) {
  const file = join(root, 'app/dist/tools/computer.js')
  await build({
    stdin: {
      contents: `
        import { SECRETS } from '../host'
        import { startComputer } from './computer'
        const [machine, configDir] = process.argv.slice(2)
        const computer = startComputer(machine, { secrets: SECRETS, ...(configDir && { configDir }) })
        const operations = {
          ...computer,
          // Makes SQLite write its journal into the file many times a second.
          hurry: async () => computer.api.db.pragma('wal_autocheckpoint = 100'),
        }
        process.on('message', async ({ id, action, given }) => {
          const answer = await operations[action](...given).catch((error) => ({ error: error.message }))
          process.send({ id, answer })
        })
        process.on('disconnect', () => process.exit())`,
      resolveDir: import.meta.dirname,
    },
    outfile: file,
    bundle: true,
    platform: 'node',
    format: 'esm',
    packages: 'external',
  })
  const child: ChildProcess = fork(file, configDir ? [machine, configDir] : [machine], {
    env: { ...process.env, TMPDIR: folder },
  })
  const waiting = new Map<number, (answer: unknown) => void>()
  child.on('message', ({ id, answer }: { id: number; answer: unknown }) => waiting.get(id)?.(answer))
  let last = 0
  const tell = (action: 'ask' | 'choose' | 'hurry', ...given: unknown[]) => {
    const id = ++last
    child.send({ id, action, given })
    return new Promise((resolve) => waiting.set(id, resolve))
  }
  return {
    ask: (name: string, payload?: object) => tell('ask', name, payload),
    choose: (operation: string, folder: string) => tell('choose', operation, folder),
    hurry: () => tell('hurry'),
    sleep: () => child.kill('SIGSTOP'),
    wakeUp: () => child.kill('SIGCONT'),
    async crash() {
      const gone = once(child, 'exit')
      child.kill('SIGKILL')
      await gone
    },
  }
}
