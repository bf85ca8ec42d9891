import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { bundleProgram } from '../../scripts/lib/bundle.mjs'

const here = (path) => fileURLToPath(new URL(path, import.meta.url))

export default async function buildRoom(outdir) {
  await Promise.all([
    bundleProgram({
      entryPoints: {
        'varlo-room': here('src/program/main.ts'),
        host: here('src/program/host.ts'),
        watch: here('src/program/watchThread.ts'),
        check: here('src/program/check.ts'),
        copy: here('src/program/readCopy.ts'),
      },
      outdir,
    }),
    bundleProgram({ entryPoints: { 'call-server': here('../call-server/src/program.ts') }, outdir }),
    // Node can't load TypeScript, so the bundler of the functions is itself built first.
    bundleProgram({
      entryPoints: { bundler: here('src/functions/bundle.ts'), compiler: here('src/functions/functions.ts') },
      outdir,
      external: ['esbuild'],
    }),
  ])
  const { bundleFunctions } = await import(pathToFileURL(join(outdir, 'bundler.js')))
  const { compileAhead } = await import(pathToFileURL(join(outdir, 'compiler.js')))
  const bundle = await bundleFunctions(here('../backend/convex'))
  await writeFile(join(outdir, 'functions.json.code'), compileAhead(bundle))
  // Last of all: a running room takes a new file here as the sign that a whole new build is there.
  await writeFile(join(outdir, 'functions.json'), JSON.stringify(bundle))
}
