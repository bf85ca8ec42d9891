import { fileURLToPath } from 'node:url'
import { bundleQuickProgram } from '../../scripts/lib/bundle.mjs'

export default function build(outdir) {
  return bundleQuickProgram({
    name: 'varlo',
    entryPoint: fileURLToPath(new URL('./src/varlo.ts', import.meta.url)),
    outdir,
  })
}
