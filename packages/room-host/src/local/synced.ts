import { open } from 'node:fs/promises'
import { systemErrorCode } from '@varlo/protocol/node/systemErrorCode'

// A network share may not know how, and the folder above one's own may be closed.
const CANT_SYNC = ['EINVAL', 'ENOTSUP', 'EACCES', 'EPERM']

/** Waits until the disk has what was written to a file. */
export async function syncFile(path: string): Promise<void> {
  // Windows does so only for who may write there.
  const handle = await open(path, process.platform === 'win32' ? 'r+' : 'r')
  await handle.sync().finally(() => handle.close())
}

/** Waits until the disk has a folder's names, where it can: else a power cut could take away a file that is whole. */
export async function syncFolder(path: string): Promise<void> {
  if (process.platform === 'win32') return
  try {
    const handle = await open(path, 'r')
    await handle.sync().finally(() => handle.close())
  } catch (error) {
    if (!CANT_SYNC.includes(systemErrorCode(error) ?? '')) throw error
  }
}
