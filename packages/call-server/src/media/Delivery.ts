/*
 * Turns the layers of a published track into one continuous stream for one viewer. The track hands
 * every packet of every layer to take, which lets through only the current layer and changes layer
 * at a packet where a decoder can start. Each change sets a seam in four Numbering counters, and
 * send rewrites the packet's numbers through them. Feedback from the viewer goes the other way:
 * passOn turns its numbers back into those of the source.
 */
import { randomInt } from 'node:crypto'
import { RtpHeader, type RtpPacket } from 'werift'
import type { Feedback } from './feedback'
import { nearestLayer } from './layers'
import { Numbering } from './Numbering'
import type { PublishedTrack, Viewer } from './PublishedTrack'
import type { SecureLink } from './SecureLink'
import type { PayloadHead } from './videoPayload'

const TICKS_PER_MS = { audio: 48, video: 90 }
const MAX_LOST_AT_ONCE = 250

/** One track on its way to one viewer, as a single stream whichever layer feeds it. */
export class Delivery implements Viewer {
  /**
   * Starting at 2 keeps it apart from the 1 that writeFeedback gives as its own sender.
   */
  readonly ssrc = randomInt(2, 2 ** 32)
  wanted?: number
  private current?: number
  private lastSentAt = 0
  private readonly sequence = new Numbering(16)
  private readonly timestamp = new Numbering(32)
  private readonly pictureId = new Numbering(15)
  private readonly baseIndex = new Numbering(8)

  constructor(
    readonly track: PublishedTrack,
    private readonly link: Pick<SecureLink, 'isOpen' | 'sendMedia'>,
    private readonly payloadType: number,
  ) {
    track.viewers.add(this)
  }

  want(layer: number | undefined): void {
    this.wanted = layer
    // Forgetting the layer makes a returning viewer start at a key frame; the counters stay and
    // continue.
    if (layer === undefined) this.current = undefined
    // A screen on which nothing moves sends next to nothing by itself.
    else if (layer !== this.current) this.track.askForKeyFrame(layer)
    this.track.followViewers()
  }

  take(layer: number, packet: RtpPacket, head: PayloadHead): void {
    if (this.wanted === undefined || !this.link.isOpen) return
    // If 2 is wanted but only 0 and 1 flow, layer 1 is taken until 2 arrives.
    if (layer !== this.current && layer === nearestLayer(this.wanted, this.track.flowingLayers())) {
      if (head.isStart) this.changeTo(layer, packet, head)
      else this.track.askForKeyFrame(layer)
    }
    // Comes after the change, so the packet that opens the new layer is itself sent.
    if (layer === this.current && !this.sequence.isBeforeSeam(packet.header.sequenceNumber)) this.send(packet, head)
  }

  /** A busy computer loses packets even on loopback. */
  passOn({ lost }: Feedback): void {
    if (this.current === undefined) return
    if (!lost) this.track.askForKeyFrame(this.current)
    const sourceNumbers = (lost ?? []).slice(0, MAX_LOST_AT_ONCE).map((number) => this.sequence.forSource(number))
    const sinceSeam = sourceNumbers.filter((number) => !this.sequence.isBeforeSeam(number))
    if (sinceSeam.length > 0) this.track.askAgainFor(this.current, sinceSeam)
  }

  end(): void {
    this.track.viewers.delete(this)
    this.track.followViewers()
  }

  private changeTo(layer: number, { header, payload }: RtpPacket, { pictureIdAt, baseIndexAt }: PayloadHead): void {
    this.current = layer
    this.sequence.continueAt(header.sequenceNumber)
    // The viewer's clock moves on by the real time since the last packet: 40 ms of video are 3600
    // ticks. At least 1 keeps two pictures from sharing a timestamp.
    const ticks = Math.round((performance.now() - this.lastSentAt) * TICKS_PER_MS[this.track.kind])
    this.timestamp.continueAt(header.timestamp, Math.max(1, ticks))
    // An offset is at least 1 when present, so testing for truth is enough.
    if (pictureIdAt) this.pictureId.continueAt(payload.readUInt16BE(pictureIdAt) & 0x7fff)
    if (baseIndexAt) this.baseIndex.continueAt(payload.readUInt8(baseIndexAt))
  }

  private send({ header, payload: shared }: RtpPacket, { pictureIdAt, baseIndexAt }: PayloadHead): void {
    // The track gives the same payload to all its viewers, and each writes its own numbers into
    // it.
    const payload = Buffer.from(shared)
    if (pictureIdAt) {
      payload.writeUInt16BE(0x8000 | this.pictureId.forViewer(payload.readUInt16BE(pictureIdAt) & 0x7fff), pictureIdAt)
    }
    if (baseIndexAt) payload.writeUInt8(this.baseIndex.forViewer(payload.readUInt8(baseIndexAt)), baseIndexAt)
    const sequenceNumber = this.sequence.forViewer(header.sequenceNumber)
    const timestamp = this.timestamp.forViewer(header.timestamp)
    const { ssrc, payloadType } = this
    this.lastSentAt = performance.now()
    this.link.sendMedia(new RtpHeader({ ssrc, payloadType, sequenceNumber, timestamp, marker: header.marker }), payload)
  }
}
