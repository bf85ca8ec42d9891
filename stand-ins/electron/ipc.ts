import { EventEmitter } from 'node:events'

type Answer = (event: never, ...args: never[]) => unknown

class IpcMain extends EventEmitter {
  private readonly handlers = new Map<string, Answer>()

  handle(channel: string, answer: Answer): void {
    if (this.handlers.has(channel)) throw new Error(`Attempted to register a second handler for '${channel}'`)
    this.handlers.set(channel, answer)
  }

  async answer(event: object, channel: string, args: unknown[]): Promise<{ result?: unknown; error?: string }> {
    try {
      const handler = this.handlers.get(channel)
      if (!handler) throw new Error(`No handler registered for '${channel}'`)
      return { result: await handler(event as never, ...(args as never[])) }
    } catch (error) {
      return { error: `Error invoking remote method '${channel}': ${error}` }
    }
  }
}

export const ipcMain = new IpcMain()
