import type { Codec, Format, Offer, Section } from './offer'

// Nothing here estimates bandwidth, so the sender is told that there is plenty. Else it starts tiny and stays so.
const VIDEO_RATES = 'x-google-start-bitrate=30000;x-google-min-bitrate=30000'

export interface Transport {
  port: number
  fingerprint: string
  name: string
  password: string
}

/** What the server does in a section. */
export type SectionUse =
  | { role: 'idle' }
  | { role: 'takes'; codec: Codec; track: { stereo: boolean; disableDtx: boolean } }
  | { role: 'gives'; ssrc: number; streamId: string; trackId: string }

export function writeAnswer(
  offer: Offer,
  version: number,
  transport: Transport,
  useOf: (section: Section) => SectionUse,
) {
  const bundled = offer.sections.filter((section) => section.direction !== 'stopped').map((section) => section.mid)
  const lines = [
    ...['v=0', `o=- 1 ${version} IN IP4 127.0.0.1`, 's=-', 't=0 0', 'a=ice-lite', 'a=extmap-allow-mixed'],
    `a=group:BUNDLE ${bundled.join(' ')}`,
    ...offer.sections.flatMap((section) => sectionLines(section, transport, useOf(section))),
  ]
  return `${lines.join('\r\n')}\r\n`
}

function sectionLines(section: Section, transport: Transport, use: SectionUse): string[] {
  const { kind, mid, direction } = section
  const port = direction === 'stopped' ? 0 : 9
  const shared = ['c=IN IP4 0.0.0.0', `a=mid:${mid}`, ...transportLines(transport)]
  // The client insists on this section, and doesn't mind that its channels never open.
  if (kind === 'application')
    return [`m=application ${port} UDP/DTLS/SCTP webrtc-datachannel`, ...shared, 'a=sctp-port:5000']
  const formats = section.formats.filter(({ codec }) => use.role !== 'takes' || codec === use.codec)
  return [
    `m=${kind} ${port} UDP/TLS/RTP/SAVPF ${formats.map((format) => format.payloadType).join(' ') || 0}`,
    ...shared,
    ...['a=rtcp-mux', 'a=rtcp-rsize', ...section.extensions],
    ...formats.flatMap((format) => formatLines(format, use)),
    ...useLines(section, use),
  ]
}

function transportLines({ port, fingerprint, name, password }: Transport): string[] {
  return [
    `a=ice-ufrag:${name}`,
    `a=ice-pwd:${password}`,
    `a=fingerprint:sha-256 ${fingerprint}`,
    'a=setup:passive',
    `a=candidate:1 1 udp 2130706431 127.0.0.1 ${port} typ host`,
    'a=end-of-candidates',
  ]
}

function formatLines({ payloadType, codec }: Format, use: SectionUse): string[] {
  if (codec === 'opus') {
    const { stereo = false, disableDtx = true } = use.role === 'takes' ? use.track : {}
    const wishes = `minptime=10;useinbandfec=1${stereo ? ';stereo=1' : ''}${disableDtx ? '' : ';usedtx=1'}`
    return [`a=rtpmap:${payloadType} opus/48000/2`, `a=fmtp:${payloadType} ${wishes}`]
  }
  return [
    `a=rtpmap:${payloadType} ${codec}/90000`,
    `a=rtcp-fb:${payloadType} nack`,
    `a=rtcp-fb:${payloadType} nack pli`,
    `a=fmtp:${payloadType} ${codec === 'VP9' ? 'profile-id=0;' : ''}${VIDEO_RATES}`,
  ]
}

function useLines({ rids }: Section, use: SectionUse): string[] {
  if (use.role === 'idle') return ['a=inactive']
  if (use.role === 'gives') {
    return ['a=sendonly', `a=msid:${use.streamId} ${use.trackId}`, `a=ssrc:${use.ssrc} cname:${use.trackId}`]
  }
  const layers =
    rids.length > 0 ? [...rids.map((rid) => `a=rid:${rid} recv`), `a=simulcast:recv ${rids.join(';')}`] : []
  return ['a=recvonly', ...layers]
}
