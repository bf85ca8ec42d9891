import type { CustomScheme, Protocol as RealProtocol } from 'electron'
import { app } from './app'

type Respond = Parameters<RealProtocol['handle']>[1]

class Protocol {
  readonly handlers = new Map<string, Respond>()
  private readonly privileged = new Set<string>()

  registerSchemesAsPrivileged(schemes: CustomScheme[]): void {
    if (app.isReady()) throw new Error('protocol.registerSchemesAsPrivileged should be called before app is ready')
    for (const { scheme } of schemes) this.privileged.add(scheme)
  }

  handle(scheme: string, respond: Respond): void {
    app.requireReady('Session can only be received')
    if (this.handlers.has(scheme)) throw new Error(`Failed to register protocol: ${scheme}`)
    // Pages of one that isn't privileged have no origin, and so no storage and no fetch.
    if (!this.privileged.has(scheme)) throw new Error(`${scheme} was never registered as privileged.`)
    this.handlers.set(scheme, respond)
  }
}

export const protocol = new Protocol()
