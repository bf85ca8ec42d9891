import { rm } from 'node:fs/promises'
import {
  type Access,
  type ActorRef,
  fitsLoosely,
  isAccess,
  isRecord,
  type RuntimeMode,
  vActorRef,
} from '@varlo/protocol'
import { readIfThere } from '@varlo/protocol/node/readIfThere'
import { Queue } from '@varlo/protocol/queue'
import { allowedAccess, type Machine } from '../sharing/machineRules'
import { isSavedFor, type PairingIds, saveCompactJson } from './savedFile'

const FILE_VERSION = 3

/**
 * Who drives each thread, who started it and how open it is. The room names a thread that it launched by its run's id
 * until it hears T3 Code's, so what is written goes under both names.
 */
export class ThreadTables {
  readonly drivers = new Map<string, ActorRef>()
  /** By run id, T3 Code's id. */
  readonly launched = new Map<string, string>()
  readonly access = new Map<string, Access>()
  readonly starters = new Map<string, string>()
  /** As T3 Code last reported them. Not saved. */
  readonly modes = new Map<string, { runtimeMode: RuntimeMode; modes?: RuntimeMode[] }>()
  private readonly saves = new Queue()

  constructor(
    private readonly machine: Machine,
    private readonly file?: string,
    private readonly pairing?: PairingIds,
  ) {}

  threadId(ref: string): string {
    return this.launched.get(ref) ?? ref
  }

  namesOf(ref: string): string[] {
    const threadId = this.threadId(ref)
    const runIds = [...this.launched].filter(([, launched]) => launched === threadId).map(([runId]) => runId)
    return [...new Set([ref, threadId, ...runIds])]
  }

  /** A thread without a driver is driven by whoever linked the machine. */
  driverOf(ref: string): string | undefined {
    return this.drivers.get(ref)?.memberId ?? this.machine.linkedBy
  }

  setDriver(ref: string, driver: ActorRef | undefined): Promise<void> {
    for (const name of this.namesOf(ref)) {
      if (driver) this.drivers.set(name, driver)
      else this.drivers.delete(name)
    }
    return this.save()
  }

  /** What holds for the run holds for its thread from now on. */
  bind(runId: string, threadId: string, access: Access): Promise<void> {
    const [starter, driver] = [this.starters.get(runId), this.drivers.get(runId)]
    this.launched.set(runId, threadId)
    if (starter) this.starters.set(threadId, starter)
    if (driver) this.drivers.set(threadId, driver)
    return this.setAccess(runId, access)
  }

  setAccess(ref: string, access: Access): Promise<void> {
    for (const name of this.namesOf(ref)) this.access.set(name, access)
    return this.save()
  }

  async load(): Promise<void> {
    const text = this.file && (await readIfThere(this.file))
    if (!this.file || text === undefined) return
    const saved: unknown = JSON.parse(text)
    if (!isSavedFor(saved, FILE_VERSION, this.pairing)) return rm(this.file, { force: true })
    const entries = (table: unknown) => Object.entries(isRecord(table) ? table : {})
    for (const [name, driver] of entries(saved.drivers))
      if (fitsLoosely(vActorRef, driver)) this.drivers.set(name, driver)
    for (const [runId, id] of entries(saved.launched)) if (typeof id === 'string') this.launched.set(runId, id)
    for (const [name, id] of entries(saved.starters)) if (typeof id === 'string') this.starters.set(name, id)
    for (const [name, level] of entries(saved.access)) {
      if (isAccess(level)) this.access.set(name, allowedAccess(level, this.machine))
    }
  }

  /** One save after another, each of the tables as they stand at its turn. */
  async save(): Promise<void> {
    const { file, pairing } = this
    if (!file) return
    await this.saves.run(() =>
      saveCompactJson(file, {
        v: FILE_VERSION,
        ...pairing,
        drivers: Object.fromEntries(this.drivers),
        launched: Object.fromEntries(this.launched),
        access: Object.fromEntries(this.access),
        starters: Object.fromEntries(this.starters),
      }),
    )
  }

  async forget(): Promise<void> {
    const { file } = this
    for (const table of [this.drivers, this.launched, this.access, this.starters, this.modes]) table.clear()
    if (file) await this.saves.run(() => rm(file, { force: true }))
  }
}
