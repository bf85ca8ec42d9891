import { readdirSync, readFileSync } from 'node:fs'
import { join, sep } from 'node:path'
import { type BuildOptions, build } from 'esbuild'
import type { Bundle } from './functions'

const USE_NODE = /^(?:\s|\/\/.*\n|\/\*[\s\S]*?\*\/)*['"]use node['"]/

/** Bundles a `convex/` folder. As on a hosted deployment, only "use node" modules may import Node's built-ins. */
export async function bundleFunctions(folder: string): Promise<Bundle> {
  const files = readdirSync(folder, { recursive: true, encoding: 'utf8' }).map((file) => file.replaceAll(sep, '/'))
  const modules = files.filter((file) => /^(?!_generated\/)[^.]+\.(ts|js)$/.test(file)).sort()
  const nodeModules = modules.filter((file) => USE_NODE.test(readFileSync(join(folder, file), 'utf8')))
  const plainModules = modules.filter((file) => !nodeModules.includes(file))
  const [source, nodeSource] = await Promise.all([
    bundleEntry(folder, `${gather(plainModules)}\nexport { actionGeneric, mutationGeneric } from 'convex/server'`, {
      platform: 'browser',
      conditions: ['convex', 'module'],
    }),
    bundleEntry(folder, gather(nodeModules), { platform: 'node' }),
  ])
  return { source, nodeSource, nodeModules: nodeModules.map(moduleName) }
}

function gather(files: string[]): string {
  const imports = files.map((file, at) => `import * as module${at} from ${JSON.stringify(`./${file}`)}`)
  const entries = files.map((file, at) => `[${JSON.stringify(moduleName(file))}, module${at}]`)
  return `${imports.join('\n')}\nexport const modules = new Map([${entries.join(', ')}])`
}

function moduleName(file: string): string {
  return file.slice(0, file.lastIndexOf('.'))
}

async function bundleEntry(folder: string, contents: string, options: BuildOptions): Promise<string> {
  const { outputFiles } = await build({
    ...options,
    stdin: { contents, resolveDir: folder },
    absWorkingDir: folder,
    bundle: true,
    write: false,
    format: 'cjs',
    target: 'node20',
    define: { 'process.env.NODE_ENV': '"production"' },
    logLevel: 'silent',
  })
  return outputFiles.map((file) => file.text).join('')
}
