import { resolve } from 'node:path'
import { fieldsOf } from '@varlo/protocol/foreignValues'
import { parseJson } from '@varlo/protocol/json'
import { readIfThere } from '@varlo/protocol/node/readIfThere'
import { replacePrivateJson } from '@varlo/protocol/node/replaceFile'
import { Queue } from '@varlo/protocol/queue'
import { waitAtMost } from '@varlo/protocol/waitAtMost'
import type { Environment } from '../platform'
import type { Machine } from '../sharing/machineRules'
import type { BridgePart } from '../sharing/part'
import type { BridgeTerminal } from '../terminals/terminal'
import { cloneAround } from './clone'
import { trustedFolders } from './trustedFolders'

const MOST_FOLDERS = 100
const LOOK_MS = 2000

/** The folders in which this computer's person has worked, the latest first. A run finds its repository's clone there. */
export class SeenFolders implements BridgePart {
  private folders: string[] = []
  private readonly writes = new Queue()
  // One at a time: on a drive that has stopped answering, each look keeps one of the few threads that read files.
  private readonly looks = new Queue()

  constructor(private readonly needs: { file: string; machine: Machine; environment: Environment }) {}

  async load(): Promise<void> {
    const { folders } = fieldsOf(parseJson((await readIfThere(this.needs.file).catch(() => '')) ?? ''))
    if (Array.isArray(folders)) this.folders = folders.filter((folder) => typeof folder === 'string')
  }

  /** On a personal computer, a teammate's folder doesn't count: its person's agents would obey what lies there. */
  add({ cwd, usesSlot }: Pick<BridgeTerminal, 'cwd' | 'usesSlot'>): void {
    const latest = resolve(cwd)
    if (this.folders[0] === latest || (this.needs.machine.belongsTo && usesSlot)) return
    this.folders = [latest, ...this.folders.filter((one) => one !== latest)].slice(0, MOST_FOLDERS)
    const saved = { v: 1, folders: this.folders }
    // A list that couldn't be written is whole again in the next one.
    void this.writes.run(() => replacePrivateJson(this.needs.file, saved)).catch(() => {})
  }

  async cloneOf(repo: string | undefined): Promise<string | undefined> {
    if (!repo) return undefined
    let clone: string | undefined
    const look = this.looks.run(async () => {
      for (const folder of [...this.folders, ...(await trustedFolders(this.needs.environment))]) {
        clone = await cloneAround(folder, repo)
        if (clone) return
      }
    })
    await waitAtMost(look, LOOK_MS)
    return clone
  }

  close(): Promise<unknown> {
    return this.writes.settled()
  }
}
