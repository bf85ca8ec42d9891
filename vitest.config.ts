import { defineConfig } from 'vitest/config'

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: 'code',
          include: ['{apps,packages,scripts,stand-ins}/**/*.test.{ts,tsx}'],
          testTimeout: 30_000,
          hookTimeout: 30_000,
          maxWorkers: '75%',
          sequence: { groupOrder: 0 },
        },
      },
      {
        // Each of these opens real windows, so they run after the others and only a few at a time.
        test: {
          name: 'app',
          include: ['apps/**/*.e2e.ts'],
          testTimeout: 120_000,
          hookTimeout: 120_000,
          expect: { poll: { timeout: 15_000 } },
          maxWorkers: 3,
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
})
