import { defineConfig } from 'vitest/config'
import './scripts/lib/ownState.mjs'

// Long enough for a busy machine: only what hangs should ever reach them.
const LIMITS = { testTimeout: 120_000, hookTimeout: 120_000, expect: { poll: { timeout: 15_000 } } }

// Node.js 26 has a `localStorage` of its own, which hides the one of a test's window.
const OWN_STORAGE_OFF = '--no-experimental-webstorage'

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: 'code',
          include: ['{apps,packages,scripts,stand-ins}/**/*.test.{ts,tsx}'],
          ...LIMITS,
          execArgv: process.allowedNodeEnvironmentFlags.has(OWN_STORAGE_OFF) ? [OWN_STORAGE_OFF] : [],
          maxWorkers: '75%',
          sequence: { groupOrder: 0 },
        },
      },
      {
        // Each of these opens real windows, so they run after the others and only a few at a time.
        test: {
          name: 'app',
          include: ['apps/**/*.e2e.ts'],
          setupFiles: 'scripts/lib/snapFolder.mjs',
          ...LIMITS,
          maxWorkers: 3,
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
})
