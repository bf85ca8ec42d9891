import { TrackInfo, TrackType } from '@livekit/protocol'
import { expect, it, onTestFinished } from 'vitest'
import { RtpHeader, RtpPacket } from 'werift'
import { Delivery } from './Delivery'
import { type Feedback, readFeedback, writeFeedback } from './feedback'
import { wantedLayer } from './layers'
import { PublishedTrack } from './PublishedTrack'

const LAYERS = [{ height: 180 }, { height: 360 }, { height: 720 }]
const SSRC = { q: 10, f: 30 }

function watchedCamera() {
  const asked: Feedback[] = []
  const seen: { sequence: number; picture: number; from: string }[] = []
  const info = new TrackInfo({ type: TrackType.VIDEO, mimeType: 'video/VP8', layers: LAYERS })
  const track = new PublishedTrack(
    info,
    'PA_ana',
    { sendFeedback: (each) => asked.push(...readFeedback(writeFeedback(each))) },
    () => {},
  )
  onTestFinished(() => track.end())
  const sendMedia = ({ sequenceNumber }: RtpHeader, payload: Buffer) =>
    void seen.push({
      sequence: sequenceNumber,
      picture: payload.readUInt16BE(2) & 0x7fff,
      from: payload.toString('ascii', 5),
    })
  const delivery = new Delivery(track, { isOpen: true, sendMedia }, 96)

  /** A frame in one packet, whose picture has the number of its packet. */
  function send(layer: 'q' | 'f', sequenceNumber: number, frame: 'key' | 'delta') {
    // A VP8 payload: start of a frame with extension, a flag for the picture number, two bytes for
    // that number, a frame byte whose lowest bit is 0 for a key frame, and the layer's letter at
    // offset 5.
    const payload = Buffer.from([0x90, 0x80, 0, 0, frame === 'key' ? 0 : 1, layer.charCodeAt(0)])
    payload.writeUInt16BE(0x8000 | sequenceNumber, 2)
    track.receive(new RtpPacket(new RtpHeader({ ssrc: SSRC[layer], sequenceNumber }), payload), layer)
  }
  return { delivery, send, seen, asked }
}

it('changes layer at a key frame, without a gap in what the viewer counts, and asks again in the numbers of the source', () => {
  const { delivery, send, seen, asked } = watchedCamera()
  delivery.want(0)
  send('q', 65_534, 'key')
  send('f', 500, 'delta')
  delivery.want(2)
  send('q', 65_535, 'delta')
  send('f', 501, 'delta')
  // The viewer's newest number is 65535, so source 503 becomes 0 and the shift is -503. Packet 502
  // is then before the seam and dropped, and 505 becomes 2.
  send('f', 503, 'key')
  send('q', 0, 'delta')
  send('f', 502, 'delta')
  send('f', 505, 'delta')
  expect(seen).toEqual([
    { sequence: 65_534, picture: 32_766, from: 'q' },
    { sequence: 65_535, picture: 32_767, from: 'q' },
    { sequence: 0, picture: 0, from: 'f' },
    { sequence: 2, picture: 2, from: 'f' },
  ])
  // 65535 maps back to 502, before the seam, and is left out; 1 maps to 504. The lone key frame
  // request comes from want(2), as the one at packet 501 falls within the 250 ms gap.
  delivery.passOn({ ssrc: delivery.ssrc, lost: [65_535, 1] })
  expect(asked).toEqual([{ ssrc: SSRC.f }, { ssrc: SSRC.f, lost: [504] }])
})

it('gives a smaller layer while the wanted one is not sent', () => {
  const { delivery, send, seen } = watchedCamera()
  delivery.want(2)
  send('q', 1, 'key')
  expect(seen).toMatchObject([{ from: 'q' }])
})

// With the tolerance of 0.9, height 400 needs 360, which layer 1 just meets.
it.each([
  [{ height: 190 }, 0],
  [{ height: 400 }, 1],
  [{ height: 2000 }, 2],
  [{ quality: 1 }, 1],
  [{ height: 400, disabled: true }, undefined],
])('a viewer who says %o gets layer %s', (setting, layer) => {
  expect(wantedLayer(LAYERS, { disabled: false, height: 0, quality: 0, ...setting })).toBe(layer)
})
