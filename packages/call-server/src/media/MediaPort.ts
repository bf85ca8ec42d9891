import { X509Certificate } from 'node:crypto'
import { createSocket, type RemoteInfo, type Socket } from 'node:dgram'
import { once } from 'node:events'
import { classes, isStunMessage, Message, methods, parseMessage, type RTCCertificate, RTCDtlsTransport } from 'werift'
import { type LinkEvents, SecureLink } from './SecureLink'

// A key frame arrives as one burst, while the process may be waiting for a core.
const RECEIVE_BUFFER_BYTES = 4 * 1024 * 1024

/** The one UDP port of all calls. An address belongs to a link once it has shown that link's ICE password. */
export class MediaPort {
  readonly port: number
  readonly fingerprint: string
  private readonly links = new Set<SecureLink>()
  private readonly linkByAddress = new Map<string, SecureLink>()

  /** On `preferredPort` while that is free. */
  static async open(preferredPort = 0): Promise<MediaPort> {
    const socket = await bind(preferredPort).catch(() => bind(0))
    return new MediaPort(socket, await RTCDtlsTransport.SetupCertificate())
  }

  private constructor(
    private readonly socket: Socket,
    private readonly certificate: RTCCertificate,
  ) {
    this.port = socket.address().port
    this.fingerprint = new X509Certificate(certificate.certPem).fingerprint256
    // Windows reports here that a client's port has closed.
    socket.on('error', () => {})
    socket.on('message', (data, from) => {
      try {
        if (isStunMessage(data)) this.answerCheck(data, from)
        else this.linkByAddress.get(nameOf(from))?.receive(data, from)
      } catch {
        // A packet that is forged or cut short counts as lost.
      }
    })
  }

  openLink(events: LinkEvents): SecureLink {
    const link: SecureLink = new SecureLink(this.certificate, events, {
      send: (data, to) => this.socket.send(data, to.port, to.address),
      forget: () => this.forget(link),
    })
    this.links.add(link)
    return link
  }

  close(): void {
    this.socket.close()
  }

  private answerCheck(data: Buffer, from: RemoteInfo): void {
    const [name] = String(parseMessage(data)?.getAttributeValue('USERNAME')).split(':')
    const link = [...this.links].find(({ credentials }) => credentials.name === name)
    if (!link) return
    const password = Buffer.from(link.credentials.password)
    const check = parseMessage(data, password)
    if (check?.messageClass !== classes.REQUEST) return
    this.linkByAddress.set(nameOf(from), link)
    link.heardAt = Date.now()
    if (check.attributesKeys.includes('USE-CANDIDATE')) link.address = from
    const answer = new Message(methods.BINDING, classes.RESPONSE, check.transactionId)
    answer.setAttribute('XOR-MAPPED-ADDRESS', [from.address, from.port])
    this.socket.send(answer.addMessageIntegrity(password).addFingerprint().bytes, from.port, from.address)
  }

  private forget(link: SecureLink): void {
    this.links.delete(link)
    for (const [address, owner] of this.linkByAddress) if (owner === link) this.linkByAddress.delete(address)
  }
}

async function bind(port: number): Promise<Socket> {
  const socket = createSocket('udp4').bind(port, '127.0.0.1')
  await once(socket, 'listening')
  socket.setRecvBufferSize(RECEIVE_BUFFER_BYTES)
  return socket
}

function nameOf({ address, port }: RemoteInfo): string {
  return `${address}:${port}`
}
