// Begins with the tests that take longest: begun among the last, each would keep everybody waiting by itself.
import { BaseSequencer } from 'vitest/node'

/** As the runner cannot know before it has run them once: it takes the largest files for the longest. */
const LONGEST = /(api\/storm|torture|window\/accessibility)\.test\.ts$/

export default class LongestFirst extends BaseSequencer {
  /** @override */
  async sort(/** @type {Parameters<BaseSequencer['sort']>[0]} */ files) {
    const sorted = await super.sort(files)
    const rank = (/** @type {(typeof files)[0]} */ { project, moduleId }) =>
      2 * project.config.sequence.groupOrder - Number(LONGEST.test(moduleId))
    return sorted.sort((one, other) => rank(one) - rank(other))
  }
}
