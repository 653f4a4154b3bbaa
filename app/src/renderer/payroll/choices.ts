/** Choosing a worker, and what to do when there is none. */
import type { Answer } from '../../api'
import { byName, isOffered, selectField } from '../frame'

export const workerField = (workers: Answer<'time:workers'>, chosen?: number | null) =>
  selectField('Who', byName(workers), chosen)

export const addWorkerFirst = (): string =>
  isOffered('payroll') ? 'add one in Payroll first' : 'ask whoever keeps the payroll to add one'
