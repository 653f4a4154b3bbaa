/** Lives through some months of a business on a thread of its own. */
import { parentPort, workerData } from 'node:worker_threads'
import { liveThrough } from './living'

parentPort?.postMessage(await liveThrough(workerData.business, workerData.seed))
