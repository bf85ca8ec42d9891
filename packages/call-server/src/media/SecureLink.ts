/*
 * Carries one client's media and feedback in encrypted form over the shared UDP port. MediaPort
 * passes in the packets: those of the handshake go to the DTLS server, media and RTCP to the
 * sessions that startSessions makes from its keys. The offer has to reach expect before the
 * handshake ends, because the client's certificate is compared with the fingerprint in it.
 * Outgoing data leaves through send, which needs an address.
 */
import { randomBytes, X509Certificate } from 'node:crypto'
import type { RemoteInfo } from 'node:dgram'
import {
  DtlsServer,
  isMedia,
  isRtcp,
  keyLength,
  ProtectionProfileAeadAes128Gcm as PROFILE,
  type RTCCertificate,
  type RtpHeader,
  RtpPacket,
  SrtcpSession,
  SrtpSession,
  saltLength,
  type Transport,
} from 'werift'
import type { Offer } from '../sdp/offer'
import { type Feedback, readFeedback, writeFeedback } from './feedback'

export interface LinkEvents {
  onMedia(packet: RtpPacket): void
  onFeedback(feedback: Feedback): void
}

interface Port {
  send(data: Buffer, to: RemoteInfo): void
  forget(): void
}

/** The encrypted way to one client. Until its handshake is through, nothing passes. */
export class SecureLink {
  /**
   * MediaPort finds the link by this name and checks the client's requests with the password.
   */
  credentials = newCredentials()
  address?: RemoteInfo
  /** When the client's last packet came. */
  heardAt = 0
  private client?: Pick<Offer, 'iceName' | 'fingerprint'>
  /**
   * Set only after the certificate matched, and cleared by close; isOpen rests on it.
   */
  private sessions?: { media: SrtpSession; control: SrtcpSession }
  private readonly dtls: DtlsServer
  private readonly handshakes: Transport = {
    type: 'udp',
    address: { address: '127.0.0.1', family: 'IPv4', port: 0 },
    closed: false,
    // A placeholder: DtlsServer puts its own handler here, which receive then calls.
    onData() {},
    send: async (data) => this.send(data),
    close: async () => {},
  }

  constructor(
    { certPem: cert, privateKey: key, signatureHash }: RTCCertificate,
    private readonly events: LinkEvents,
    private readonly port: Port,
  ) {
    // Without the certificate request the client would show none, and startSessions would close
    // the link.
    const wishes = { extendedMasterSecret: true, certificateRequest: true }
    this.dtls = new DtlsServer({
      cert,
      key,
      signatureHash,
      transport: this.handshakes,
      srtpProfiles: [PROFILE],
      ...wishes,
    })
    this.dtls.onConnect.subscribe(() => this.startSessions())
  }

  get isOpen(): boolean {
    return this.sessions !== undefined
  }

  /** A client that restarts ICE sends new credentials, and needs new ones back. */
  expect({ iceName, fingerprint }: Offer): void {
    // The first offer and repeated ones with the same name keep the credentials.
    if (this.client && this.client.iceName !== iceName) this.credentials = newCredentials()
    this.client = { iceName, fingerprint }
  }

  receive(data: Buffer, from: RemoteInfo): void {
    if (!isMedia(data)) {
      // Set before the data is handled, since the answer goes out through send to this address.
      this.address = from
      this.handshakes.onData(data, [from.address, from.port])
    } else if (!this.sessions) return
    else if (isRtcp(data)) readFeedback(this.sessions.control.decrypt(data)).forEach(this.events.onFeedback)
    else this.events.onMedia(RtpPacket.deSerialize(this.sessions.media.decrypt(data)))
    // Not reached by media that comes before the sessions, nor when decrypting throws, so such
    // packets don't count as a sign of life.
    this.heardAt = Date.now()
  }

  sendMedia(header: RtpHeader, payload: Buffer): void {
    if (this.sessions) this.send(this.sessions.media.encrypt(payload, header))
  }

  sendFeedback(feedback: Feedback): void {
    if (this.sessions) this.send(this.sessions.control.encrypt(writeFeedback(feedback)))
  }

  close(): void {
    this.sessions = undefined
    this.address = undefined
    this.port.forget()
  }

  private send(data: Buffer): void {
    if (this.address) this.port.send(data, this.address)
  }

  private startSessions(): void {
    const shown = this.dtls.remoteCertificate
    // Both sides must be written as Node writes them, in upper-case hex with colons. Without an
    // offer the comparison fails too.
    if (!shown || new X509Certificate(shown).fingerprint256 !== this.client?.fingerprint) {
      this.close()
      return
    }
    const { localKey, localSalt, remoteKey, remoteSalt } = this.dtls.extractSessionKeys(
      keyLength(PROFILE),
      saltLength(PROFILE),
    )
    // Local means this server's side: it encrypts with the local pair and decrypts with the remote
    // one.
    const keys = {
      localMasterKey: localKey,
      localMasterSalt: localSalt,
      remoteMasterKey: remoteKey,
      remoteMasterSalt: remoteSalt,
    }
    this.sessions = {
      media: new SrtpSession({ keys, profile: PROFILE }),
      control: new SrtcpSession({ keys, profile: PROFILE }),
    }
  }
}

function newCredentials() {
  // Hex has no colon, which matters because MediaPort cuts the USERNAME at the first one.
  return { name: randomBytes(8).toString('hex'), password: randomBytes(16).toString('hex') }
}
