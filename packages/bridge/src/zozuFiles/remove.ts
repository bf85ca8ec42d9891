// Removing never fails: what is left, a later start prunes.
import { lstat, readdir, rm } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { safeFileName } from './fileNames'
import { FILES_FOLDER, isOwn, isRealFolder } from './ownPlaces'

const ZOZU_FILES_KEPT_MS = 7 * 24 * 60 * 60 * 1000

export async function removeZozuFiles(workspace: string, deliveryIds: Iterable<string>): Promise<void> {
  if (!(await isOwn(workspace, FILES_FOLDER))) return
  for (const id of deliveryIds) await removeDelivery(resolve(workspace, FILES_FOLDER, safeFileName(id)))
}

/** For deliveries whose run ended unseen. Gives how many are left. */
export async function pruneZozuFiles(workspace: string): Promise<number> {
  if (!(await isOwn(workspace, FILES_FOLDER))) return 0
  const folder = resolve(workspace, FILES_FOLDER)
  let left = 0
  for (const name of await readdir(folder).catch(() => [])) {
    const found = await lstat(join(folder, name)).catch(() => undefined)
    if (!found?.isDirectory()) continue
    if (Date.now() - found.mtimeMs > ZOZU_FILES_KEPT_MS) await removeDelivery(join(folder, name))
    else left++
  }
  return left
}

async function removeDelivery(path: string): Promise<void> {
  if (await isRealFolder(path)) await rm(path, { recursive: true, force: true }).catch(() => {})
}
