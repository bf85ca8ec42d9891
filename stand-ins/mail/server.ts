import { createServer, type Socket } from 'node:net'
import { createInterface } from 'node:readline'
import { onTestFinished } from 'vitest'
import { listenOnLoopback } from '../shared/loopback'

export interface Mail {
  to: string
  /** Headers and body, with soft line breaks taken out. */
  text: string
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
  const answer = (line: string) => socket.write(`${line}\r\n`)
  answer('220 ready')
  const reader = createInterface({ input: socket, crlfDelay: Number.POSITIVE_INFINITY })
  reader.on('error', () => socket.destroy())
  reader.on('line', (line) => {
    if (lines && line !== '.') return lines.push(line)
    if (lines) take({ to, text: lines.join('\n').replaceAll('=\n', '') })
    lines = line === 'DATA' ? [] : undefined
    if (lines) return answer('354 go on')
    const recipient = /^RCPT TO:<(.*)>/.exec(line)?.[1]
    to = recipient ?? to
    answer(recipient && refuses ? '451 try again later' : '250 ok')
  })
}
