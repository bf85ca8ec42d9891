import { build } from 'esbuild'

// These load a compiled file from beside their own source, so they stay where npm put them.
const NATIVE_PACKAGES = ['libsql', '@lydell/node-pty', '@napi-rs/keyring', 'electron', 'bufferutil', 'utf-8-validate']

// Packages written as CommonJS call `require`. The import has a name of its own: convex declares the usual one.
const REQUIRE_BANNER =
  "import { createRequire as varloCreateRequire } from 'node:module'; const require = varloCreateRequire(import.meta.url);"

/** Bundles Node programs: a small start file each, and chunks that load when they are needed. */
export function bundleProgram({ entryPoints, outdir, external = [], define = {} }) {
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
    banner: { js: REQUIRE_BANNER },
    define: { VARLO_BUILD_ROOM_URL: JSON.stringify(process.env.VARLO_BUILD_ROOM_URL ?? ''), ...define },
    logLevel: 'warning',
  })
}
