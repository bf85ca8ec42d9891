import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { api } from '@varlo/backend/api'
import type { Id } from '@varlo/backend/dataModel'
import { readLocalRoom } from '@varlo/room-host/localRoom'
import type { TestHost } from '@varlo/room-host/testing'
import type { Locator, Page } from 'playwright-core'
import type { Teammate, TeammateInWindow } from './openTeam'
import { processesNaming, processTree } from './processes'

export const SYNTHETIC_MEDIA = { VARLO_FAKE_MEDIA: '1' }

declare global {
  var LivekitClient: typeof import('livekit-client')
  var callTaps: { connections: RTCPeerConnection[]; addresses: string[]; loudMoments: Map<MediaStreamTrack, number> }
}

/** Before a window's first call: keeps hold of the connections that the call library opens. */
export function tapCalls(page: Page): Promise<void> {
  return page.evaluate(() => {
    globalThis.callTaps = { connections: [], addresses: [], loudMoments: new Map() }
    const context = new AudioContext()
    // The statistics count what is played, and synthetic calls play nothing.
    function listenTo(track: MediaStreamTrack) {
      const analyser = new AnalyserNode(context, { fftSize: 8192 })
      const samples = new Float32Array(analyser.fftSize)
      context.createMediaStreamSource(new MediaStream([track])).connect(analyser)
      void context.resume()
      setInterval(() => {
        analyser.getFloatTimeDomainData(samples)
        const { loudMoments } = callTaps
        if (samples.some((sample) => sample > 0.01)) loudMoments.set(track, (loudMoments.get(track) ?? 0) + 1)
      }, 100)
    }
    globalThis.RTCPeerConnection = class extends RTCPeerConnection {
      constructor(configuration?: RTCConfiguration) {
        super(configuration)
        callTaps.connections.push(this)
        this.addEventListener('track', ({ track }) => track.kind === 'audio' && listenTo(track))
      }
    }
    globalThis.WebSocket = class extends WebSocket {
      constructor(address: string | URL, protocols?: string | string[]) {
        super(address, protocols)
        callTaps.addresses.push(String(address))
      }
    }
  })
}

/** What a window has decoded so far of each track that reaches it now: frames of a picture, loud moments of a sound. */
export function decoded(page: Page, kind: 'audio' | 'video'): Promise<Record<string, number>> {
  return page.evaluate(async (wanted) => {
    const counts: Record<string, number> = {}
    for (const connection of callTaps.connections.filter(({ connectionState }) => connectionState === 'connected')) {
      for (const { currentDirection, receiver } of connection.getTransceivers()) {
        if (currentDirection !== 'recvonly' || receiver.track.kind !== wanted) continue
        const stream = [...(await receiver.getStats()).values()].find(({ type }) => type === 'inbound-rtp')
        // A receiver keeps its track, and with it its loud moments, when it is given another sender's stream.
        if (stream && wanted === 'audio') counts[receiver.track.id] = callTaps.loudMoments.get(receiver.track) ?? 0
        else if (stream) counts[stream.ssrc] = stream.framesDecoded ?? 0
      }
    }
    return counts
  }, kind)
}

/** For `expect.poll`: how many tracks have brought something new since this was called. */
export async function flowing(page: Page, kind: 'audio' | 'video'): Promise<() => Promise<number>> {
  const before = await decoded(page, kind)
  return async () => Object.entries(await decoded(page, kind)).filter(([id, now]) => now > (before[id] ?? 0)).length
}

/** Where the window connected for its present call, with its token. */
export async function addressOfCall(page: Page): Promise<URL> {
  return new URL(await page.evaluate(() => callTaps.addresses.findLast((each) => each.includes('access_token')) ?? ''))
}

/** As the call server tells a client. */
export async function mayConnectTo(address: URL): Promise<boolean> {
  const { ok } = await fetch(`${address.origin.replace('ws', 'http')}${address.pathname}/validate${address.search}`)
  return ok
}

export async function participationOf(page: Page): Promise<Id<'callJoins'>> {
  const [, claims = ''] = (await addressOfCall(page)).searchParams.get('access_token')?.split('.') ?? []
  return JSON.parse(Buffer.from(claims, 'base64url').toString()).sub.split('.')[1]
}

export function callServersOf({ dataFolder }: TestHost): number[] {
  const ofRoom = processTree(readLocalRoom(dataFolder)?.pid ?? -1)
  return processesNaming('call-server.js').filter((pid) => ofRoom.includes(pid))
}

/** Its connections stay open, but nothing passes until the answered function is called. */
export function cutNetworkOf({ app }: TeammateInWindow): () => void {
  const ofApp = processTree(app.main.child.pid ?? -1)
  const network = processesNaming('network.mojom.NetworkService').filter((pid) => ofApp.includes(pid))
  if (network.length === 0) throw new Error('No network process runs.')
  for (const pid of network) process.kill(pid, 'SIGSTOP')
  return () => {
    for (const pid of network) process.kill(pid, 'SIGCONT')
  }
}

export function voiceRoom(page: Page, name = 'general'): Locator {
  return page.getByRole('listbox', { name: 'Voice' }).getByRole('option', { name: `#${name},` })
}

export async function joinVoice(page: Page, name = 'general'): Promise<void> {
  await voiceRoom(page, name).click()
  await voiceRoom(page, name).getByText('Connected').waitFor()
}

export async function fromCallMenu(page: Page, item: string): Promise<void> {
  await page.getByRole('button', { name: 'More call controls' }).click()
  await page.getByRole('menuitem', { name: item }).click()
}

export async function turnCameraOn(page: Page): Promise<void> {
  await fromCallMenu(page, 'Turn camera on')
  await page.getByRole('button', { name: 'Turn on camera' }).click()
}

/** Members without a window of their own, each showing a small camera out of `page`. They stay for a minute. */
export async function showCameras(page: Page, members: Teammate[], channelId: Id<'channels'>): Promise<void> {
  await page.evaluate(readFileSync(createRequire(import.meta.url).resolve('livekit-client'), 'utf8'))
  for (const member of members) {
    const { url, token } = await member.mutation(api.calls.join, { channelId })
    await page.evaluate(
      async (join) => {
        const canvas = Object.assign(document.createElement('canvas'), { width: 160, height: 100 })
        setInterval(() => canvas.getContext('2d')?.fillRect(0, 0, 160, 100), 200)
        const room = new LivekitClient.Room()
        await room.connect(join.url, join.token, { autoSubscribe: false })
        for (const track of canvas.captureStream().getTracks()) {
          await room.localParticipant.publishTrack(track, { source: LivekitClient.Track.Source.Camera })
        }
      },
      { url, token },
    )
  }
}
