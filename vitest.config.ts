import { defineConfig } from 'vitest/config'
import longestFirst from './app/scripts/longest-first.js'
import tally from './app/scripts/tally.js'

export default defineConfig({
  test: {
    reporters: ['default', tally],
    // Far more than any takes, however busy the machine is.
    testTimeout: 900_000,
    hookTimeout: 900_000,
    expect: { poll: { timeout: 60_000 } },
    globalSetup: './app/test/prepare.ts',
    sequence: { sequencer: longestFirst },
    projects: [
      { extends: true, test: { name: 'unit', include: ['app/test/**/*.test.ts'], exclude: ['app/test/window/**'] } },
      {
        extends: true,
        test: {
          name: 'window',
          include: ['app/test/window/**/*.test.ts'],
          setupFiles: './app/test/window/screen.ts',
          // The built program runs as it is.
          server: { deps: { external: [/app\/dist/] } },
          // Real windows want the machine for themselves: after the rest, and one at a time where they share a screen.
          sequence: { groupOrder: 1 },
          maxWorkers: process.platform === 'linux' ? '50%' : 1,
        },
      },
    ],
  },
})
