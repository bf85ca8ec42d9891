import { defineConfig } from 'vitest/config'
import '../scripts/lib/ownState.mjs'

export default defineConfig({
  test: {
    include: ['bench/**/*.figures.ts'],
    fileParallelism: false,
    disableConsoleIntercept: true,
    testTimeout: 600_000,
    hookTimeout: 600_000,
  },
})
