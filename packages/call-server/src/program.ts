import type { Socket } from 'node:net'
import { inspect } from 'node:util'
import { CallServer } from './callServer'
import type { FromCallServer, Joiner, ToCallServer } from './programMessages'

// Only `varlo-room` starts this. It sends the settings first, then each connection that its port took.
let opening: Promise<CallServer> | undefined
const challenges = new Map<string, (proof: string) => void>()
const questions = new Map<number, (mayHear: boolean) => void>()
let lastQuestion = 0

process.on('message', (message: ToCallServer, socket) => {
  if (message.type === 'settings') opening = open(message)
  else if (message.type === 'connection') void opening?.then((server) => socket && server.accept(socket as Socket))
  else if (message.type === 'proof') {
    challenges.get(message.challenge)?.(message.proof)
    challenges.delete(message.challenge)
  } else {
    questions.get(message.question)?.(message.mayHear)
    questions.delete(message.question)
  }
})
process.on('disconnect', () => process.exit())
process.on('unhandledRejection', (error) => console.error(`A promise failed that nobody waited for: ${inspect(error)}`))

async function open({ keys, mediaPort }: Extract<ToCallServer, { type: 'settings' }>): Promise<CallServer> {
  const server = await CallServer.open({ keys, mayHear: askRoom, prove, mediaPort }).catch((error) => {
    console.error(inspect(error))
    process.exit(1)
  })
  tell({ type: 'ready', mediaPort: server.mediaPort })
  return server
}

function askRoom(joiner: Joiner): Promise<boolean> {
  const question = ++lastQuestion
  tell({ type: 'question', question, joiner })
  return new Promise((resolve) => questions.set(question, resolve))
}

function prove(challenge: string): Promise<string> {
  tell({ type: 'challenge', challenge })
  return new Promise((resolve) => challenges.set(challenge, resolve))
}

function tell(message: FromCallServer): void {
  process.send?.(message)
}
