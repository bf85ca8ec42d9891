import { defineConfig } from 'vitest/config'
import '../../scripts/lib/ownState.mjs'

// `npm test -- --wine`: the built programs on the published Node.js for Windows, under Wine.
export default defineConfig({
  test: {
    include: ['{apps,packages}/**/*.wine.ts'],
    testTimeout: 180_000,
    hookTimeout: 60_000,
    expect: { poll: { timeout: 60_000, interval: 50 } },
  },
})
