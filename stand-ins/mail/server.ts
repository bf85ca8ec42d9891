import { createServer, type Socket } from 'node:net'
import { createInterface } from 'node:readline'
import { onTestFinished } from 'vitest'
import { listenOnLoopback } from '../shared/loopback'

export interface Mail {
  to: string
  /** Headers and body, with soft line breaks taken out. */
  text: string
  /** The name and the password of whoever sent it, if it signed in. */
  login?: string[]
}

/** Speaks just enough SMTP to take mails, or to refuse every recipient. It ends with the test. */
export async function startMailServer({ refuses = false, onMail = () => {} } = {}) {
  const mails: Mail[] = []
  const take = (mail: Mail) => {
    mails.push(mail)
    onMail()
  }
  const server = createServer((socket) => converse(socket, refuses, take))
  const port = await listenOnLoopback(server)
  onTestFinished(() => void server.close())
  return { url: `smtp://127.0.0.1:${port}`, mails }
}

function converse(socket: Socket, refuses: boolean, take: (mail: Mail) => void): void {
  let to = ''
  let lines: string[] | undefined
  let login: string[] | undefined
  const answer = (line: string) => socket.write(`${line}\r\n`)
  answer('220 ready')
  const reader = createInterface({ input: socket, crlfDelay: Number.POSITIVE_INFINITY })
  reader.on('error', () => socket.destroy())
  reader.on('line', (line) => {
    if (lines && line !== '.') return lines.push(line)
    if (lines) take({ to, text: lines.join('\n').replaceAll('=\n', ''), login })
    lines = line === 'DATA' ? [] : undefined
    if (lines) return answer('354 go on')
    if (line.startsWith('EHLO')) return answer('250 AUTH PLAIN')
    const secret = /^AUTH PLAIN (.*)/.exec(line)?.[1]
    if (secret) {
      login = Buffer.from(secret, 'base64').toString().split('\0').slice(1)
      return answer('235 ok')
    }
    const recipient = /^RCPT TO:<(.*)>/.exec(line)?.[1]
    to = recipient ?? to
    answer(recipient && refuses ? '451 try again later' : '250 ok')
  })
}
