const EXTENSIONS = {
  mid: 'urn:ietf:params:rtp-hdrext:sdes:mid',
  rid: 'urn:ietf:params:rtp-hdrext:sdes:rtp-stream-id',
  audioLevel: 'urn:ietf:params:rtp-hdrext:ssrc-audio-level',
}

const CODECS = ['opus', 'VP8', 'VP9'] as const

export type Codec = (typeof CODECS)[number]

export interface Format {
  payloadType: number
  codec: Codec
}

export interface Section {
  kind: 'audio' | 'video' | 'application'
  mid: string
  /** As the client sees it. */
  direction: 'sends' | 'receives' | 'rests' | 'stopped'
  /** Only those that this server forwards. */
  formats: Format[]
  /** The lines that offer the header extensions that this server reads. */
  extensions: string[]
  /** The names of the layers that it sends. */
  rids: string[]
  trackId: string
}

export interface Offer {
  iceName: string
  fingerprint: string
  /** The same in every section of a bundle. */
  extensionIds: { [Name in keyof typeof EXTENSIONS]?: number }
  sections: Section[]
}

export function readOffer(sdp: string): Offer {
  const [iceName] = firstMatch(sdp, /^a=ice-ufrag:(\S+)/m)
  const [fingerprint] = firstMatch(sdp, /^a=fingerprint:sha-256 (\S+)/im)
  if (!iceName || !fingerprint) throw new Error('The offer names no ICE credentials or no certificate.')
  const offered = [...sdp.matchAll(/^a=extmap:(\d+) (\S+)/gm)]
  const idOf = (uri: string) => Number(offered.find((line) => line[2] === uri)?.[1]) || undefined
  return {
    iceName,
    fingerprint: fingerprint.toUpperCase(),
    extensionIds: { mid: idOf(EXTENSIONS.mid), rid: idOf(EXTENSIONS.rid), audioLevel: idOf(EXTENSIONS.audioLevel) },
    sections: sdp.split(/^m=/m).slice(1).map(readSection),
  }
}

function readSection(text: string): Section {
  const [kind] = firstMatch(text, /^(audio|video) /)
  const uris = Object.values(EXTENSIONS)
  return {
    kind: kind === 'audio' || kind === 'video' ? kind : 'application',
    mid: firstMatch(text, /^a=mid:(\S+)/m)[0] ?? '',
    direction: directionOf(text),
    formats: formatsOf(text),
    extensions: [...text.matchAll(/^a=extmap:\d+ (\S+)/gm)].flatMap(([line, uri = '']) =>
      uris.includes(uri) ? [line] : [],
    ),
    rids: [...text.matchAll(/^a=rid:(\w+) send/gm)].map(([, rid = '']) => rid),
    trackId: firstMatch(text, /^a=msid:\S+ (\S+)/m)[0] ?? '',
  }
}

function directionOf(text: string): Section['direction'] {
  if (/^\w+ 0 /.test(text) && !/^a=bundle-only/m.test(text)) return 'stopped'
  if (/^a=send(only|recv)/m.test(text)) return 'sends'
  return /^a=recvonly/m.test(text) ? 'receives' : 'rests'
}

/** Of VP9's profiles the first one offered is the plain one. */
function formatsOf(text: string): Format[] {
  return CODECS.flatMap((codec) => {
    const [payloadType] = firstMatch(text, new RegExp(`^a=rtpmap:(\\d+) ${codec}/`, 'im'))
    return payloadType ? [{ payloadType: Number(payloadType), codec }] : []
  })
}

function firstMatch(text: string, pattern: RegExp): (string | undefined)[] {
  return pattern.exec(text)?.slice(1) ?? []
}
