import { rm } from 'node:fs/promises'
import { messageOf } from '@varlo/protocol/messageOf'
import { Queue } from '@varlo/protocol/queue'
import type { T3Catalog, T3Pick, T3ThreadList } from '@varlo/protocol/t3Sharing'
import type { AdapterBridge, T3Selection } from '../adapters/threadTypes'
import { LocalRequestError } from '../local/localErrors'
import type { PairingIds } from './savedFile'
import { loadT3Sharing, parseShareRequest, pickOf, saveT3Sharing, type T3Choice } from './t3Sharing'

const REFUSALS = {
  cannotShare: "This bridge can't share T3 Code threads.",
  otherPairing: "This computer's bridge runs for another pairing now. Open its machine's settings again.",
  sharingStopped: "Sharing is stopped on this machine, so its T3 Code threads can't be shared. Resume sharing first.",
  changed: 'The threads shared here changed meanwhile. Check the list again, then save.',
  notConnected: "T3 Code isn't connected to the bridge right now. Open T3 Code, then try again.",
  otherEnvironment: 'T3 Code on this computer is another environment now. Check the list again, then save.',
  notListed: "A thread picked isn't in T3 Code's list on this computer any more. Check the list again, then save.",
}

type PickNeeds = {
  file?: string
  pairing?: PairingIds
  hasAdapter: boolean
  isSharing(): boolean
  /** Only while sharing, and once the bridge has started. */
  local(): AdapterBridge['local']
}

/** Which of its own threads this computer gives the room. Nothing of a thread that nobody picked leaves it. */
export class ThreadPicks {
  /** The saved choice, less what a save that failed has stopped. */
  applied: T3Selection | undefined
  private saved: T3Choice | undefined
  private revision = 0
  private readonly saves = new Queue()

  constructor(private readonly needs: PickNeeds) {}

  async load(): Promise<void> {
    const { file, pairing } = this.needs
    this.saved = file ? await loadT3Sharing(file, pairing) : undefined
    if (this.saved) this.apply(this.saved.environmentId, this.saved.threads)
  }

  list(): T3ThreadList {
    const { local, hasAdapter, isSharing, pairing } = this.needs
    const absent: T3Catalog = {
      state: !hasAdapter ? 'no_t3' : isSharing() ? 'connecting' : 'sharing_stopped',
      threads: [],
    }
    const { state, environmentId, threads } = local()?.catalog() ?? absent
    const listed = new Set(threads.map(({ id }) => id))
    const isElsewhere = environmentId !== undefined && this.saved?.environmentId !== environmentId
    return {
      machineId: pairing?.machineId ?? null,
      revision: this.revision,
      threads,
      missing: state === 'ready' ? this.picksIn(environmentId).filter(({ id }) => !listed.has(id)) : [],
      state,
      environmentId,
      otherEnvironment: (isElsewhere && this.saved?.threads.length) || undefined,
    }
  }

  share(request: unknown): Promise<T3ThreadList> {
    return this.saves.run(() => this.save(request))
  }

  forget(): Promise<void> {
    const { file } = this.needs
    return this.saves.run(async () => {
      this.saved = undefined
      this.apply(undefined, [])
      if (file) await rm(file, { force: true })
    })
  }

  private async save(value: unknown): Promise<T3ThreadList> {
    const { machineId, environmentId, revision, threads: ids } = parseShareRequest(value)
    const { file, pairing } = this.needs
    if (!file || !pairing) refuse('cannotShare')
    if (machineId !== pairing.machineId) refuse('otherPairing')
    const catalog = this.needs.local()?.catalog() ?? refuse(this.needs.isSharing() ? 'notConnected' : 'sharingStopped')
    if (revision !== this.revision) refuse('changed')
    if (catalog.state !== 'ready' || !catalog.environmentId) refuse('notConnected')
    if (catalog.environmentId !== environmentId) refuse('otherEnvironment')
    const threads = ids.flatMap((id) => {
      const row = catalog.threads.find((thread) => thread.id === id)
      if (row) return row.fromZozu ? [] : pickOf(id, row)
      return this.picksIn(environmentId).find((pick) => pick.id === id) ?? refuse('notListed')
    })

    // What is no longer picked stops at once, whether or not the save works. What is new waits for the save.
    const before = this.applied?.environmentId === environmentId ? this.applied.threads : []
    const kept = threads.filter(({ id }) => before.includes(id))
    this.apply(environmentId, kept)
    await saveT3Sharing(file, pairing, { environmentId, threads }).catch((error) => {
      const holds =
        kept.length < before.length
          ? 'Threads you stopped sharing are private now, but would be shared again after the bridge restarts.'
          : 'Nothing new is shared.'
      throw new LocalRequestError(
        `Couldn't save the choice on this computer (${messageOf(error)}). ${holds} Try again.`,
      )
    })
    this.saved = { environmentId, threads }
    this.revision++
    this.apply(environmentId, threads)
    return this.list()
  }

  private picksIn(environmentId: string | undefined): T3Pick[] {
    return this.saved && this.saved.environmentId === environmentId ? this.saved.threads : []
  }

  private apply(environmentId: string | undefined, picks: T3Pick[]): void {
    this.applied = { environmentId, threads: picks.map(({ id }) => id) }
    this.needs.local()?.share(this.applied)
  }
}

function refuse(why: keyof typeof REFUSALS): never {
  throw new LocalRequestError(REFUSALS[why])
}
