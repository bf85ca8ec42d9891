import { parse } from 'node:path'
import { build } from 'esbuild'

// These load a compiled file from beside their own source, so they stay where npm put them.
const NATIVE_PACKAGES = ['libsql', '@lydell/node-pty', '@napi-rs/keyring', 'electron', 'bufferutil', 'utf-8-validate']

const ROOM_SETTINGS = ['VARLO_BUILD_ROOM_URL', 'VARLO_BUILD_ROOM_SITE_URL']

// Packages written as CommonJS call `require`. The import has a name of its own: convex declares the usual one.
const REQUIRE_BANNER =
  "import { createRequire as varloCreateRequire } from 'node:module'; const require = varloCreateRequire(import.meta.url);"

/** Bundles Node programs: a small start file each, and chunks that load when they are needed. */
export function bundleProgram({ entryPoints, outdir, external = [], define = {}, plugins = [] }) {
  return build({
    entryPoints,
    outdir,
    bundle: true,
    splitting: true,
    format: 'esm',
    platform: 'node',
    target: 'node20',
    chunkNames: 'chunks/[name]-[hash]',
    external: [...NATIVE_PACKAGES, ...external],
    // Scripts for other programs stand in files of their own, and are imported with `?raw`.
    loader: { '.ps1': 'text', '.cs': 'text' },
    banner: { js: REQUIRE_BANNER },
    define: {
      ...Object.fromEntries(ROOM_SETTINGS.map((name) => [name, JSON.stringify(process.env[name] ?? '')])),
      ...define,
    },
    plugins,
    logLevel: 'warning',
  })
}

/**
 * For a program that agents wait for at every tool call: Node takes longer to load ten small chunks than to run a hook.
 * The start file gets its own copy of all that it imports statically, so it must share no state or class with what it
 * imports later.
 */
export async function bundleQuickProgram({ name, entryPoint, outdir, define }) {
  const later = {}
  const leaveForLater = (bundler) =>
    bundler.onResolve({ filter: /^(\.|@varlo\/)/ }, async ({ kind, path, resolveDir }) => {
      if (kind !== 'dynamic-import') return undefined
      const source = await bundler.resolve(path, { kind: 'import-statement', resolveDir })
      if (source.errors.length > 0) return source
      const output = `later/${parse(source.path).name}`
      if ((later[output] ?? source.path) !== source.path) throw new Error(`Two modules would become ${output}.js.`)
      later[output] = source.path
      return { path: `./${output}.js`, external: true }
    })
  const plugins = [{ name: 'later', setup: leaveForLater }]
  await bundleProgram({ entryPoints: { [name]: entryPoint }, outdir, define, plugins })
  await bundleProgram({ entryPoints: later, outdir, define })
}
