import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { writeFileSync } from 'node:fs'
import { connect, type Socket } from 'node:net'
import { join } from 'node:path'
import { decode, encode, FIELD, METHOD_CALL, METHOD_RETURN, type Message, Reader, SIGNAL, type Value } from './wire'

export interface ShownBanner {
  title: string
  body: string
  /** By label, the key that a press is reported with. */
  actions: Record<string, string>
  id: number
  isClosed: boolean
}

const BUS = { name: 'org.freedesktop.DBus', path: '/org/freedesktop/DBus', interface: 'org.freedesktop.DBus' }
const BANNERS = {
  name: 'org.freedesktop.Notifications',
  path: '/org/freedesktop/Notifications',
  interface: 'org.freedesktop.Notifications',
}
const LOGIN = {
  name: 'org.freedesktop.login1',
  path: '/org/freedesktop/login1',
  interface: 'org.freedesktop.login1.Manager',
}
type Service = typeof BUS

/** A private D-Bus on which we play the desktop's notification server and the login manager. */
export class DesktopBus {
  readonly banners: ShownBanner[] = []
  private serial = 0

  private constructor(
    private readonly socket: Socket,
    /** Makes a program take this bus for both the session's and the system's. */
    readonly env: Record<string, string>,
    readonly stop: () => void,
  ) {
    let received = Buffer.alloc(0)
    socket.on('error', () => {})
    socket.on('data', (chunk) => {
      received = Buffer.concat([received, chunk])
      for (let next = decode(received); next; next = decode(received)) {
        received = received.subarray(next[1])
        if (next[0].type === METHOD_CALL) this.answer(next[0])
      }
    })
  }

  static async start(folder: string): Promise<DesktopBus> {
    const path = join(folder, 'bus')
    const address = `unix:path=${path}`
    const policy = '<policy context="default"><allow own="*"/><allow send_type="*"/><allow receive_type="*"/></policy>'
    writeFileSync(`${path}.conf`, `<busconfig><listen>${address}</listen>${policy}</busconfig>`)
    const daemon = spawn('dbus-daemon', [`--config-file=${path}.conf`, '--nofork', '--print-address'])
    await once(daemon.stdout, 'data')

    const socket = connect(path)
    socket.write(`\0AUTH EXTERNAL ${Buffer.from(String(process.getuid?.())).toString('hex')}\r\n`)
    await once(socket, 'data')
    socket.write('BEGIN\r\n')
    const env = { DBUS_SESSION_BUS_ADDRESS: address, DBUS_SYSTEM_BUS_ADDRESS: address }
    const bus = new DesktopBus(socket, env, () => daemon.kill())
    bus.send(METHOD_CALL, BUS, 'Hello')
    for (const { name } of [BANNERS, LOGIN]) bus.send(METHOD_CALL, BUS, 'RequestName', 'su', [name, 0])
    return bus
  }

  /** Presses the button with this label, or without one the banner itself. */
  click({ id, actions }: ShownBanner, label?: string): void {
    this.send(SIGNAL, BANNERS, 'ActionInvoked', 'us', [id, actions[label ?? ''] ?? 'default'])
  }

  announce(signal: 'PrepareForSleep' | 'PrepareForShutdown', isBeginning: boolean): void {
    this.send(SIGNAL, LOGIN, signal, 'b', [isBeginning])
  }

  private send(type: number, service: Service, member: string, signature?: string, values?: Value[]): void {
    const fields: [number, Value][] = [
      [FIELD.path, service.path],
      [FIELD.interface, service.interface],
      [FIELD.member, member],
    ]
    if (type === METHOD_CALL) fields.push([FIELD.destination, service.name])
    this.socket.write(encode(type, ++this.serial, fields, signature, values))
  }

  private answer({ serial, fields, body }: Message): void {
    const reply: [number, Value][] = [
      [FIELD.replySerial, serial],
      [FIELD.destination, fields.get(FIELD.sender) ?? ''],
    ]
    this.socket.write(
      encode(METHOD_RETURN, ++this.serial, reply, ...this.work(fields.get(FIELD.member), new Reader(body))),
    )
  }

  private work(member: Value | undefined, args: Reader): [signature?: string, values?: Value[]] {
    if (member === 'GetCapabilities') return ['as', [['actions', 'body']]]
    if (member === 'GetServerInformation') return ['ssss', ['stand-in', 'tests', '1', '1.2']]
    if (member === 'Notify') return ['u', [this.show(args)]]
    const closed = member === 'CloseNotification' && this.banners[args.number() - 1]
    if (closed) closed.isClosed = true
    return []
  }

  private show(args: Reader): number {
    const [_app, _replaces, _icon] = [args.text(), args.number(), args.text()]
    const [title, body, keysAndLabels] = [args.text(), args.text(), args.texts()]
    const pairs = keysAndLabels.flatMap((label, index) => (index % 2 ? [[label, keysAndLabels[index - 1]]] : []))
    const id = this.banners.length + 1
    this.banners.push({ id, title, body, actions: Object.fromEntries(pairs), isClosed: false })
    return id
  }
}
