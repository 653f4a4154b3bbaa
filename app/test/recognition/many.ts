/** Lives through many businesses side by side. */
import { once } from 'node:events'
import { availableParallelism } from 'node:os'
import { join } from 'node:path'
import { Worker } from 'node:worker_threads'
import { bundle } from '../../scripts/bundle'
import type { Business } from './business'
import type { Lived } from './living'

/** Each seed gives a business other months. */
export async function liveThroughAll(businesses: Business[], seeds: number): Promise<Lived[]> {
  const program = await bundle(join(import.meta.dirname, 'worker.ts'))
  const left = Array.from({ length: seeds }, (_, at) =>
    businesses.map((business) => ({ business, seed: at + 1 })),
  ).flat()
  const lived: Lived[] = []
  const work = async () => {
    for (let one = left.shift(); one; one = left.shift()) {
      const worker = new Worker(program, { workerData: one })
      lived.push(...(await once(worker, 'message')))
      await worker.terminate()
    }
  }
  await Promise.all(Array.from({ length: availableParallelism() }, work))
  return lived.sort((one, other) => one.business.localeCompare(other.business) || one.seed - other.seed)
}
