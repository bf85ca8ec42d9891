import { mkdir, readFile } from 'node:fs/promises'
import { dirname, resolve } from 'node:path'
import { isRecord } from '@varlo/protocol'
import { jsonLine, parseJson } from '@varlo/protocol/json'
import { replaceFile } from '@varlo/protocol/node/replaceFile'
import { Queue } from '@varlo/protocol/queue'
import { pruneZozuFiles } from './remove'

/** The workspaces that hold saved files, so that a start after a crash can find what was left behind. */
export class ZozuFilesIndex {
  private readonly workspaces = new Set<string>()
  // Pruning takes its turn too: a write in the middle of it would forget the workspaces that it hasn't reached.
  private readonly writes = new Queue()

  constructor(private readonly file: string) {}

  add(workspace: string): Promise<void> {
    return this.writes.run(async () => {
      if (this.workspaces.has(resolve(workspace))) return
      this.workspaces.add(resolve(workspace))
      await this.save()
    })
  }

  prune(): Promise<void> {
    return this.writes.run(async () => {
      for (const workspace of await this.read()) {
        if ((await pruneZozuFiles(workspace)) > 0) this.workspaces.add(workspace)
      }
      await this.save()
    })
  }

  private async read(): Promise<string[]> {
    const saved = parseJson(await readFile(this.file, 'utf8').catch(() => ''))
    const listed: unknown[] = isRecord(saved) && Array.isArray(saved.workspaces) ? saved.workspaces : []
    return listed.filter((entry) => typeof entry === 'string')
  }

  private async save(): Promise<void> {
    try {
      await mkdir(dirname(this.file), { recursive: true, mode: 0o700 })
      await replaceFile(this.file, jsonLine({ v: 1, workspaces: [...this.workspaces] }), 0o600)
    } catch {
      // The next write has the whole list again.
    }
  }
}
