import { fileURLToPath } from 'node:url'
import { bundleProgram, bundleQuickProgram } from '../../scripts/lib/bundle.mjs'

const source = (name) => fileURLToPath(new URL(`./src/${name}.ts`, import.meta.url))

export default async function build(outdir) {
  await bundleQuickProgram({ name: 'varlo', entryPoint: source('varlo'), outdir })
  await bundleProgram({ entryPoints: { 'varlo-mcp': source('mcp') }, outdir })
}
