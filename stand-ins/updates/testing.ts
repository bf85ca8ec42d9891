import { createHash, generateKeyPairSync, randomBytes, sign } from 'node:crypto'
import { createServer } from 'node:http'
import { listenOnLoopback } from '../shared/loopback'

export interface Release {
  version: string
  /** What the signature says, where that is not the truth. */
  signedAs?: { channel?: string; version?: string }
  /** `stranger` uses a key of its own under an id of its own; `forger` claims ours. */
  signers?: ('release' | 'stranger' | 'forger')[]
  /** What becomes of the installer once it is signed: its listing changes with it, or stays. */
  tampered?: 'listed' | 'unlisted'
}

export type Feed = Awaited<ReturnType<typeof startFeed>>

/** The product's site with the feed of the channel `latest`, and a throwaway release key. */
export async function startFeed() {
  const keys = { release: makeKey(), stranger: makeKey() }
  const signers = { ...keys, forger: { ...makeKey(), id: keys.release.id } }
  const files = new Map<string, string>()
  const behaviour: {
    /** Runs before a signature is answered, and may name a status to answer with. */
    onSignature?: () => number | undefined
  } = {}
  const asked: string[] = []

  const server = createServer((request, response) => {
    const name = new URL(request.url ?? '', 'http://feed').pathname.replace('/updates/latest/', '')
    asked.push(name)
    const status = name.endsWith('.sig') ? behaviour.onSignature?.() : undefined
    response.writeHead(status ?? (files.has(name) ? 200 : 404)).end(files.get(name))
  })
  const port = await listenOnLoopback(server)

  function publish({ version, signedAs, signers: names = ['release'], tampered }: Release): void {
    const file = appImageName(version)
    const genuine = `#!/bin/sh\n# ${version} A\n`
    const served = tampered ? genuine.replace(' A', ' B') : genuine
    const listed = { url: file, sha512: digest(tampered === 'listed' ? served : genuine) }
    const signed = { channel: 'latest', version, file, sha512: digest(genuine), ...signedAs }
    const message = ['varlo-room-update-signature/v2', signed.channel, signed.version, file, signed.sha512, '']
    const lines = names.map((name) => {
      const { id, privateKey } = signers[name]
      const signature = sign(null, Buffer.from(message.join('\n')), privateKey).toString('base64')
      return `${JSON.stringify({ format: 'varlo-room-update-signature', v: 2, ...signed, key: id, signature })}\n`
    })
    files.clear()
    files.set(file, served)
    for (const suffix of ['', `-${process.arch}`]) {
      files.set(`latest-linux${suffix}.yml`, JSON.stringify({ version, files: [listed] }))
    }
    if (lines.length > 0) files.set(`${file}.sig`, lines.join(''))
  }

  return {
    site: `http://127.0.0.1:${port}`,
    /** For `VARLO_BUILD_UPDATE_KEYS`. */
    trustedKeys: `${keys.release.id}:${keys.release.publicKey.export({ format: 'jwk' }).x}`,
    asked,
    behaviour,
    publish,
    stop: () => server.close().closeAllConnections(),
  }
}

export function appImageName(version: string): string {
  return `Varlo-Roda-${version}-linux-x86_64.AppImage`
}

function makeKey() {
  return { id: randomBytes(8).toString('hex'), ...generateKeyPairSync('ed25519') }
}

function digest(text: string): string {
  return createHash('sha512').update(text).digest('base64')
}
