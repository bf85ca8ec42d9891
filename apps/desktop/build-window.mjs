import { fileURLToPath } from 'node:url'
import { build } from 'vite'

export default async function buildWindow(outDir) {
  // Vite reads this variable and leaves it set. Tests started afterwards would get React's production build.
  const { NODE_ENV } = process.env
  process.env.NODE_ENV = 'production'
  try {
    await build({
      configFile: fileURLToPath(new URL('vite.config.ts', import.meta.url)),
      logLevel: 'warn',
      build: { outDir, emptyOutDir: true },
    })
  } finally {
    if (NODE_ENV === undefined) delete process.env.NODE_ENV
    else process.env.NODE_ENV = NODE_ENV
  }
}
