/** The field for choosing a worker. */
import type { Answer } from '../../api'
import { byName, selectField } from '../frame'

export const workerField = (workers: Answer<'time:workers'>, chosen?: number | null) =>
  selectField('Who', byName(workers), chosen)
