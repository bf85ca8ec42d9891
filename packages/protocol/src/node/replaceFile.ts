import { randomUUID } from 'node:crypto'
import { chmod, mkdir, rename, rm, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import { retryWhileBusy } from './whileBusy'

interface Options {
  /** Waits for the disk: after a power cut, the new name could otherwise stand on an empty file. */
  isSynced?: boolean
}

/** Readers see the old text or the new, never a mix, and a failed write leaves the old file as it was. */
export async function replaceFile(path: string, text: string, mode?: number, { isSynced }: Options = {}) {
  await mkdir(dirname(path), { recursive: true })
  const temporary = `${path}.${randomUUID()}.tmp`
  try {
    await writeFile(temporary, text, { flag: 'wx', mode, flush: isSynced })
    // The process's creation mask may have taken bits away.
    if (mode !== undefined) await chmod(temporary, mode)
    await retryWhileBusy(() => rename(temporary, path))
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {})
    throw error
  }
}

/** Writes JSON that only this user may read: the file 0600, and its folder 0700 when it has to be made. */
export async function replacePrivateJson(path: string, value: unknown, options?: Options): Promise<void> {
  await mkdir(dirname(path), { recursive: true, mode: 0o700 })
  await replaceFile(path, `${JSON.stringify(value, null, 2)}\n`, 0o600, options)
}
