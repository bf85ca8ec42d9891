import { fileURLToPath } from 'node:url'
import { build } from 'vite'

export default async function buildWindow(outDir) {
  // Vite reads this variable and leaves it set. Tests started afterwards would get React's production build.
  const { NODE_ENV } = process.env
  process.env.NODE_ENV = 'production'
  try {
    const shared = { configFile: fileURLToPath(new URL('vite.config.ts', import.meta.url)), logLevel: 'warn' }
    await build({ ...shared, build: { outDir, emptyOutDir: true } })
    // Built together with the app, they would cut its scripts into more pieces.
    await build({ ...shared, mode: 'review', build: { outDir, emptyOutDir: false } })
  } finally {
    if (NODE_ENV === undefined) delete process.env.NODE_ENV
    else process.env.NODE_ENV = NODE_ENV
  }
}
