import type { DevToolsPipe } from './devToolsPipe'

interface World {
  id: number
  uniqueId: string
}

/** The window's page, and the script worlds of its top frame while that is at `home`. The page's own has no name. */
export class PageSession {
  private readonly worlds = new Map<string, World>()

  constructor(
    private readonly pipe: DevToolsPipe,
    readonly targetId: string,
    private readonly sessionId: string,
    home: string,
  ) {
    pipe.on('Runtime.executionContextsCleared', () => this.worlds.clear())
    pipe.on('Runtime.executionContextCreated', ({ context }) => {
      if (context.auxData?.frameId !== targetId) return
      if (context.name || context.origin === home) this.worlds.set(context.name, context)
      else this.worlds.clear()
    })
  }

  send<Method extends string>(method: Method, params?: object) {
    return this.pipe.send(method, params, this.sessionId)
  }

  world(name = ''): World | undefined {
    return this.worlds.get(name)
  }

  /** Fails when that world is gone, so an answer never reaches the page that came after a reload. */
  async run(world: World | undefined, expression: string, { userGesture = false } = {}): Promise<unknown> {
    if (!world) throw new Error("The window's page isn't loaded.")
    const { result, exceptionDetails } = await this.send('Runtime.evaluate', {
      expression,
      uniqueContextId: world.uniqueId,
      userGesture,
      awaitPromise: true,
      returnByValue: true,
    })
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? 'A script of the shell failed.')
    return result.value
  }
}
