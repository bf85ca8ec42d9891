import { fileURLToPath } from 'node:url'
import { bundleProgram } from '../../scripts/lib/bundle.mjs'

export default function buildBridge(outdir) {
  return bundleProgram({
    entryPoints: { 'varlo-bridge': fileURLToPath(new URL('src/bin.ts', import.meta.url)) },
    outdir,
    define: { VARLO_BUILD_SENTRY_DSN: JSON.stringify(process.env.VARLO_BUILD_SENTRY_DSN ?? '') },
  })
}
