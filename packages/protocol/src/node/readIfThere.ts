import { readFile } from 'node:fs/promises'
import { systemErrorCode } from './systemErrorCode'

/** A missing file gives nothing; any other failure to read it is one. */
export async function readIfThere(path: string): Promise<string | undefined> {
  try {
    return await readFile(path, 'utf8')
  } catch (error) {
    if (systemErrorCode(error) === 'ENOENT') return undefined
    throw error
  }
}
