import { defineConfig } from 'vitest/config'
import '../../scripts/lib/ownState.mjs'

// `npm test -- --real`: the published Claude Code and Codex, against the scripted model.
export default defineConfig({
  test: {
    include: ['packages/**/*.real.ts'],
    testTimeout: 180_000,
    hookTimeout: 30_000,
    expect: { poll: { timeout: 30_000, interval: 50 } },
  },
})
