import { execFileSync } from 'node:child_process'
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { createServer } from 'node:https'
import { tmpdir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { onTestFinished } from 'vitest'
import { makeCertificate } from '../issuer/certificate'
import { listenOnLoopback } from '../shared/loopback'

const PACKAGES = fileURLToPath(new URL('../../node_modules', import.meta.url))

/** Serves the files of `folder`, and as a package registry whatever this clone has installed. */
export async function startDownloads(folder: string) {
  const own = mkdtempSync(join(tmpdir(), 'varlo-downloads-'))
  const { file, key, cert } = makeCertificate(own)
  const server = createServer({ key, cert }, (request, response) => {
    const body = answer(decodeURIComponent(request.url ?? '').slice(1))
    response.writeHead(body ? 200 : 404).end(body)
  })
  const port = await listenOnLoopback(server)
  const url = `https://127.0.0.1:${port}`
  onTestFinished(() => {
    server.close().closeAllConnections()
    rmSync(own, { recursive: true })
  })

  function answer(path: string): Buffer | string | undefined {
    if (existsSync(join(folder, path))) return readFileSync(join(folder, path))
    const installed = join(PACKAGES, path.replace(/\.tgz$/, ''))
    if (!existsSync(join(installed, 'package.json'))) return undefined
    if (path.endsWith('.tgz')) return execFileSync('tar', ['-czf', '-', '-C', dirname(installed), basename(installed)])
    const manifest = JSON.parse(readFileSync(join(installed, 'package.json'), 'utf8'))
    const versions = { [manifest.version]: { ...manifest, dist: { tarball: `${url}/${path}.tgz` } } }
    return JSON.stringify({ name: path, 'dist-tags': { latest: manifest.version }, versions })
  }

  /** All that a computer needs which has Node.js and nothing of ours; add its `HOME`. */
  const env = {
    PATH: `${dirname(process.execPath)}:/usr/local/bin:/usr/bin:/bin`,
    CURL_CA_BUNDLE: file,
    NODE_EXTRA_CA_CERTS: file,
    npm_config_registry: url,
    npm_config_globalconfig: join(own, 'none'),
    npm_config_audit: 'false',
    npm_config_update_notifier: 'false',
  }
  return { url, env }
}
