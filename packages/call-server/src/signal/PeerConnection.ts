import {
  type AddTrackRequest,
  type SessionDescription,
  TrackInfo,
  TrackType,
  type UpdateTrackSettings,
} from '@livekit/protocol'
import type { RtpPacket } from 'werift'
import { Delivery } from '../media/Delivery'
import type { Feedback } from '../media/feedback'
import { wantedLayer } from '../media/layers'
import type { MediaPort } from '../media/MediaPort'
import { PublishedTrack } from '../media/PublishedTrack'
import type { SecureLink } from '../media/SecureLink'
import { type SectionUse, writeAnswer } from '../sdp/answer'
import { type Offer, readOffer, type Section } from '../sdp/offer'
import { newSid, type ServerMessage } from './messages'

const MAX_TRACKS = 16

interface Owner {
  sid: string
  send(message: ServerMessage): void
  othersTracks(): PublishedTrack[]
  /** Its tracks are others now, or muted. */
  changed(): void
}

/** A participant's one peer connection: which track travels in which of its sections. The maps are by section. */
export class PeerConnection {
  private readonly link: SecureLink
  private readonly published = new Map<string, PublishedTrack>()
  private readonly deliveries = new Map<string, Delivery>()
  /** By the client's own id: announced, and due in its next offer. */
  private readonly expected = new Map<string, TrackInfo>()
  /** By track. A client may say how it wants a track before the track reaches it. */
  private readonly settings = new Map<string, UpdateTrackSettings>()
  private offer?: Offer
  private answers = 0
  private isOfferAskedFor = false

  constructor(
    private readonly media: MediaPort,
    private readonly owner: Owner,
  ) {
    this.link = media.openLink({
      onMedia: (packet) => this.sort(packet),
      onFeedback: (feedback) => this.passOn(feedback),
    })
  }

  get tracks(): PublishedTrack[] {
    return [...this.published.values()]
  }

  /** Undefined until its media can flow. */
  get heardAt(): number | undefined {
    return this.link.isOpen ? this.link.heardAt : undefined
  }

  expectTrack(request: AddTrackRequest): void {
    if (this.expected.size + this.published.size >= MAX_TRACKS) throw new Error('Too many tracks.')
    const { cid, type, name, muted, source, width, height, layers, stereo, disableDtx, simulcastCodecs } = request
    const mimeType =
      type === TrackType.AUDIO ? 'audio/opus' : `video/${simulcastCodecs[0]?.codec === 'vp9' ? 'VP9' : 'VP8'}`
    const track = new TrackInfo({
      ...{ sid: newSid('TR'), type, name, muted, source, width, height, layers, stereo, disableDtx, mimeType },
      simulcast: layers.length > 1,
      codecs: [{ mimeType, cid, layers }],
    })
    this.expected.set(cid, track)
    this.owner.send({ case: 'trackPublished', value: { cid, track } })
  }

  setMuted(trackSid: string, muted: boolean): void {
    const infos = [...this.expected.values(), ...this.tracks.map((track) => track.info)]
    for (const info of infos) if (info.sid === trackSid) info.muted = muted
    this.owner.changed()
  }

  adjustDeliveries(setting: UpdateTrackSettings): void {
    for (const { info } of this.owner.othersTracks()) {
      if (setting.trackSids.includes(info.sid)) this.settings.set(info.sid, setting)
    }
    for (const delivery of this.deliveries.values()) this.adjust(delivery)
  }

  answer({ id, sdp }: SessionDescription): void {
    const offer = readOffer(sdp)
    this.offer = offer
    this.isOfferAskedFor = false
    this.link.expect(offer)
    const hasOtherTracks = this.followPublishing(offer.sections)
    this.followDeliveries()
    const { port, fingerprint } = this.media
    const transport = { port, fingerprint, ...this.link.credentials }
    const answer = writeAnswer(offer, ++this.answers, transport, (section) => this.useOf(section))
    const midToTrackId = Object.fromEntries([...this.deliveries].map(([mid, { track }]) => [mid, track.info.sid]))
    this.owner.send({ case: 'answer', value: { type: 'answer', id, sdp: answer, midToTrackId } })
    if (hasOtherTracks) this.owner.changed()
    this.askForOfferIfBehind()
  }

  askForOfferIfBehind(): void {
    if (!this.offer || this.isOfferAskedFor) return
    const undelivered = this.undelivered()
    if (undelivered.length === 0 && ![...this.deliveries.values()].some(({ track }) => track.hasEnded)) return
    const lacking = (kind: Section['kind']) =>
      Math.max(0, undelivered.filter((track) => track.kind === kind).length - this.freeSections(kind).length)
    this.isOfferAskedFor = true
    this.owner.send({
      case: 'mediaSectionsRequirement',
      value: { numAudios: lacking('audio'), numVideos: lacking('video') },
    })
  }

  /** What was sent while the client was away is lost. */
  resume(): void {
    this.isOfferAskedFor = false
    this.askForOfferIfBehind()
    for (const track of this.tracks) track.tellPublisher()
  }

  close(): void {
    for (const each of [...this.deliveries.values(), ...this.published.values()]) each.end()
    this.deliveries.clear()
    this.published.clear()
    this.link.close()
  }

  /** No message unpublishes a track: its section just stops sending. */
  private followPublishing(sections: Section[]): boolean {
    const sending = sections.filter((section) => section.direction === 'sends')
    const stopped = [...this.published].filter(([mid]) => !sending.some((section) => section.mid === mid))
    for (const [mid, track] of stopped) {
      track.end()
      this.published.delete(mid)
    }
    const countBefore = this.published.size
    for (const { mid, trackId } of sending) {
      const info = this.expected.get(trackId)
      if (!info || this.published.has(mid)) continue
      this.expected.delete(trackId)
      this.published.set(
        mid,
        new PublishedTrack(info, this.owner.sid, this.link, (enabled) => this.askForLayers(info, enabled)),
      )
    }
    return stopped.length > 0 || this.published.size > countBefore
  }

  private askForLayers({ sid: trackSid, mimeType }: TrackInfo, enabled: boolean[]): void {
    const qualities = enabled.map((isEnabled, quality) => ({ quality, enabled: isEnabled }))
    const subscribedCodecs = [{ codec: mimeType.replace('video/', '').toLowerCase(), qualities }]
    this.owner.send({ case: 'subscribedQualityUpdate', value: { trackSid, subscribedCodecs } })
  }

  /** A section that falls free stays idle for one answer, so that the client sees its old track end. */
  private followDeliveries(): void {
    for (const track of this.undelivered()) {
      const [section] = this.freeSections(track.kind)
      const format = section?.formats.find(({ codec }) => codec === track.codec)
      if (!section || !format) continue
      const delivery = new Delivery(track, this.link, format.payloadType)
      this.deliveries.set(section.mid, delivery)
      this.adjust(delivery)
    }
    for (const [mid, delivery] of this.deliveries) {
      if (!delivery.track.hasEnded) continue
      this.deliveries.delete(mid)
      this.settings.delete(delivery.track.info.sid)
    }
  }

  private undelivered(): PublishedTrack[] {
    const delivered = new Set([...this.deliveries.values()].map(({ track }) => track))
    const codecs = new Set(this.offer?.sections.flatMap(({ formats }) => formats.map(({ codec }) => codec)))
    return this.owner.othersTracks().filter((track) => !delivered.has(track) && codecs.has(track.codec))
  }

  private freeSections(wanted: Section['kind']): Section[] {
    return (this.offer?.sections ?? []).filter(
      ({ kind, direction, mid }) => kind === wanted && direction === 'receives' && !this.deliveries.has(mid),
    )
  }

  private adjust(delivery: Delivery): void {
    const { sid, layers } = delivery.track.info
    delivery.want(wantedLayer(layers, this.settings.get(sid)))
  }

  private useOf({ mid }: Section): SectionUse {
    const published = this.published.get(mid)
    if (published) return { role: 'takes', codec: published.codec, track: published.info }
    const delivery = this.deliveries.get(mid)
    if (!delivery) return { role: 'idle' }
    const { track, ssrc } = delivery
    return { role: 'gives', ssrc, streamId: `${track.publisherSid}|${track.info.sid}`, trackId: track.info.sid }
  }

  private sort(packet: RtpPacket): void {
    const read = (id?: number) => packet.header.extensions.find((extension) => extension.id === id)?.payload
    const { mid, rid, audioLevel } = this.offer?.extensionIds ?? {}
    this.published.get(String(read(mid)))?.receive(packet, read(rid)?.toString(), read(audioLevel)?.[0])
  }

  private passOn(feedback: Feedback): void {
    for (const delivery of this.deliveries.values()) if (delivery.ssrc === feedback.ssrc) delivery.passOn(feedback)
  }
}
