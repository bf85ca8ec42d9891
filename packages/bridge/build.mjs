import { fileURLToPath } from 'node:url'
import { bundleQuickProgram } from '../../scripts/lib/bundle.mjs'

export default function buildBridge(outdir) {
  return bundleQuickProgram({
    name: 'varlo-bridge',
    entryPoint: fileURLToPath(new URL('src/bin.ts', import.meta.url)),
    outdir,
    define: { VARLO_BUILD_SENTRY_DSN: JSON.stringify(process.env.VARLO_BUILD_SENTRY_DSN ?? '') },
  })
}
