import { Queue } from '@varlo/protocol/queue'
import type { ProcessExit, TerminalProcess } from '../terminals/types'
import type { HostLink } from './hostLink'
import type { VudCall } from './vudCli'

/** A hosted tab as a terminal's process. One that a person opened only seems to end when it is killed. */
export function tabProcess(host: HostLink, call: VudCall, ownsProgram: boolean): TerminalProcess {
  const subscriptions: { dispose(): void }[] = []
  const exitListeners: ((exit: ProcessExit) => void)[] = []
  // Each is a program of its own, and side by side an earlier size could arrive last.
  const resizes = new Queue()
  return {
    write: (data) => host.send({ type: 'input', data }),
    resize(columns, rows) {
      const words = ['block', 'call', '-s', host.sessionRef, '-b', host.tabRef, 'resize']
      // Vud may refuse. The size that the tab really has comes back from its host.
      resizes.run(() => call([...words, JSON.stringify({ columns, rows })])).catch(() => {})
    },
    onData: (listener) => void subscriptions.push(host.onOutput(listener)),
    onExit(listener) {
      exitListeners.push(listener)
      subscriptions.push(host.onEnded(({ exitCode, closed }) => listener({ exitCode, wasClosed: closed })))
    },
    pause: () => void host.connection.pause(),
    resume: () => void host.connection.resume(),
    kill() {
      if (ownsProgram) return host.send({ type: 'kill' })
      host.send({ type: 'stream', on: false })
      for (const subscription of subscriptions.splice(0)) subscription.dispose()
      for (const listener of exitListeners.splice(0)) listener({ exitCode: 0 })
    },
  }
}
