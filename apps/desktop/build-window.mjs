import { fileURLToPath } from 'node:url'
import { build } from 'vite'

export default function buildWindow(outDir) {
  return build({
    configFile: fileURLToPath(new URL('vite.config.ts', import.meta.url)),
    logLevel: 'warn',
    build: { outDir, emptyOutDir: true },
  })
}
