import { defineConfig } from 'vitest/config'
import '../scripts/lib/ownState.mjs'

export default defineConfig({
  test: {
    include: ['bench/**/*.figures.ts'],
    setupFiles: 'scripts/lib/snapFolder.mjs',
    fileParallelism: false,
    disableConsoleIntercept: true,
    testTimeout: 600_000,
    hookTimeout: 600_000,
  },
})
