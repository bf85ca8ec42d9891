import { type TrackInfo, TrackSource, TrackType } from '@livekit/protocol'
import type { RtpPacket } from 'werift'
import type { Codec } from '../sdp/offer'
import { LAYER_NAMES } from './layers'
import type { SecureLink } from './SecureLink'
import { type PayloadHead, readPayloadHead } from './videoPayload'

const KEY_FRAME_GAP_MS = 250
// A still screen sends one picture a second.
const FLOWING_WITHIN_MS = 2_500
// Viewers come and go by the second, and a client doesn't know its new track at once.
const STOP_LAYERS_AFTER_MS = 3_000
// In decibels below the loudest.
const SPEECH_LEVEL = 35
const SPEECH_PACKETS = 4

export interface Viewer {
  /** The layer that they want, if any. */
  wanted?: number
  take(layer: number, packet: RtpPacket, head: PayloadHead): void
}

interface Layer {
  ssrc: number
  heardAt: number
  askedAt: number
}

export class PublishedTrack {
  readonly kind: 'audio' | 'video'
  readonly codec: Codec
  readonly viewers = new Set<Viewer>()
  hasEnded = false
  private readonly layers = new Map<number, Layer>()
  /** The largest layer that the publisher was asked to send; -1 for none. */
  private largestSent: number
  private stopping?: NodeJS.Timeout
  private loudPackets = 0

  constructor(
    readonly info: TrackInfo,
    readonly publisherSid: string,
    private readonly link: Pick<SecureLink, 'sendFeedback'>,
    private readonly askForLayers: (enabled: boolean[]) => void,
  ) {
    this.kind = info.type === TrackType.AUDIO ? 'audio' : 'video'
    this.codec = this.kind === 'audio' ? 'opus' : info.mimeType === 'video/VP9' ? 'VP9' : 'VP8'
    this.largestSent = Math.max(0, info.layers.length - 1)
    this.followViewers()
  }

  receive(packet: RtpPacket, layerName?: string, audioLevel = 0x7f): void {
    const layer = Math.max(0, LAYER_NAMES.indexOf(layerName ?? ''))
    const askedAt = this.layers.get(layer)?.askedAt ?? -Infinity
    this.layers.set(layer, { ssrc: packet.header.ssrc, heardAt: performance.now(), askedAt })
    if ((audioLevel & 0x7f) < SPEECH_LEVEL) this.loudPackets++
    const head = readPayloadHead(this.codec, packet.payload)
    for (const viewer of this.viewers) viewer.take(layer, packet, head)
  }

  flowingLayers(): number[] {
    const since = performance.now() - FLOWING_WITHIN_MS
    return [...this.layers].filter(([, { heardAt }]) => heardAt > since).map(([layer]) => layer)
  }

  /** Whether someone spoke into it since this was last asked. */
  takeSpeech(): boolean {
    const spoke = this.loudPackets >= SPEECH_PACKETS && this.info.source === TrackSource.MICROPHONE && !this.info.muted
    this.loudPackets = 0
    return spoke
  }

  askForKeyFrame(number: number): void {
    const layer = this.layers.get(number)
    if (this.kind === 'audio' || !layer || performance.now() - layer.askedAt < KEY_FRAME_GAP_MS) return
    layer.askedAt = performance.now()
    this.link.sendFeedback({ ssrc: layer.ssrc })
  }

  askAgainFor(number: number, lost: number[]): void {
    const layer = this.layers.get(number)
    if (layer) this.link.sendFeedback({ ssrc: layer.ssrc, lost })
  }

  /** The publisher encodes only what someone watches: a layer starts at once, and stops late. */
  followViewers(): void {
    if (this.kind === 'audio' || this.hasEnded) return
    const largest = Math.max(-1, ...[...this.viewers].map(({ wanted = -1 }) => wanted))
    clearTimeout(this.stopping)
    if (largest > this.largestSent) this.sendUpTo(largest)
    if (largest < this.largestSent) this.stopping = setTimeout(() => this.sendUpTo(largest), STOP_LAYERS_AFTER_MS)
  }

  tellPublisher(): void {
    if (this.kind === 'video') this.askForLayers(LAYER_NAMES.map((_, layer) => layer <= this.largestSent))
  }

  end(): void {
    this.hasEnded = true
    clearTimeout(this.stopping)
    this.viewers.clear()
  }

  private sendUpTo(largest: number): void {
    this.largestSent = largest
    this.tellPublisher()
  }
}
