import { once } from 'node:events'
import { createServer } from 'node:http'
import { buffer } from 'node:stream/consumers'
import { brotliDecompressSync } from 'node:zlib'

const NO_SCHEMA_CHANGE = { allocatedComponentIds: {}, schemaIds: {}, indexDiffs: {} }
const NO_EXPORTS = { type: 'branch', branch: [] }

// What an empty deployment answers to an app without components.
const ANSWERS = {
  get_config_hashes: { config: { functions: 'convex/', authInfo: [] }, moduleHashes: [], nodeDependencies: [] },
  evaluate_push: { schemaChange: NO_SCHEMA_CHANGE },
  start_push: {
    environmentVariables: {},
    externalDepsId: null,
    componentDefinitionPackages: {},
    appAuth: [],
    analysis: {
      '': {
        definition: {
          path: '',
          definitionType: { type: 'app' },
          childComponents: [],
          httpMounts: {},
          exports: NO_EXPORTS,
        },
        functions: {},
        udfConfig: { serverVersion: '', importPhaseRngSeed: null, importPhaseUnixTimestamp: null },
      },
    },
    app: {
      definitionPath: '',
      componentPath: '',
      args: {},
      childComponents: {},
      httpRoutes: { httpModuleRoutes: null, mounts: [] },
      exports: {},
    },
    schemaChange: NO_SCHEMA_CHANGE,
  },
  wait_for_schema: { type: 'complete' },
  finish_push: { authDiff: { added: [], removed: [] }, definitionDiffs: {}, componentDiffs: {} },
  report_push_completed: {},
}

/** Plays a hosted deployment on loopback for the `convex` command. `modules` gets the paths that were pushed. */
export async function startDeployRecorder() {
  const modules = []
  const server = createServer(async (request, response) => {
    const step = request.url.split('/').at(-1)
    const body = await buffer(request)
    if (step === 'start_push') {
      const push = JSON.parse(request.headers['content-encoding'] === 'br' ? brotliDecompressSync(body) : body)
      modules.push(...push.appDefinition.changedModules.map(({ path }) => path))
    }
    response.writeHead(step in ANSWERS ? 200 : 404, { 'content-type': 'application/json' })
    response.end(JSON.stringify(ANSWERS[step] ?? {}))
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  return {
    url: `http://127.0.0.1:${server.address().port}`,
    modules,
    close: () => server.close().closeAllConnections(),
  }
}
