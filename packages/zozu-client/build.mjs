import { fileURLToPath } from 'node:url'
import { bundleProgram } from '../../scripts/lib/bundle.mjs'

export default function build(outdir) {
  return bundleProgram({ entryPoints: [fileURLToPath(new URL('./src/varlo.ts', import.meta.url))], outdir })
}
