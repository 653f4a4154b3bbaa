// Starts the longest tests first. Started last, they would keep the whole run waiting.
import { BaseSequencer } from 'vitest/node'

/** The longest tests. The test runner guesses by file size until it has run them once. */
const LONGEST = /(api\/storm-[^/]*|year\/year|torture|window\/accessibility)\.test\.ts$/

export default class LongestFirst extends BaseSequencer {
  /** @override */
  async sort(/** @type {Parameters<BaseSequencer['sort']>[0]} */ files) {
    const sorted = await super.sort(files)
    const rank = (/** @type {(typeof files)[0]} */ { project, moduleId }) =>
      2 * project.config.sequence.groupOrder - Number(LONGEST.test(moduleId))
    return sorted.sort((one, other) => rank(one) - rank(other))
  }
}
