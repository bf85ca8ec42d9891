import { mkdir, mkdtemp, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { extname, join, posix } from 'node:path'
import { savableName } from '@varlo/protocol/node/savableName'
import { systemErrorCode } from '@varlo/protocol/node/systemErrorCode'
import { type Infer, v } from 'convex/values'
import type { Fetch } from '../client/requests'
import { CliError, requestFailure, usageError } from '../errors'

const MAX_SAME_NAME = 100

const vFile = v.object({ name: v.string(), url: v.string(), size: v.number() })
export const vMessageFiles = v.object({ messageId: v.string(), files: v.array(vFile) })

export interface SavedFile {
  name: string
  path: string
  size: number
}

/** Saves a message's files where only this user can read them, and never over a file that is there. */
export async function saveMessageFiles(
  { messageId, files }: Infer<typeof vMessageFiles>,
  { roomUrl, folder, fetch }: { roomUrl: string; folder?: string; fetch: Fetch },
): Promise<SavedFile[]> {
  if (folder) await mkdir(folder, { recursive: true, mode: 0o700 })
  const target = folder ?? (await mkdtemp(join(tmpdir(), `varlo-download-${savedName(messageId)}-`)))
  const saved: SavedFile[] = []
  for (const { name, url, size } of files) {
    const bytes = await download(fetch, name, url, roomUrl)
    saved.push({ name, path: await saveAsNew(target, name, bytes), size })
  }
  return saved
}

/** Somebody else chose the name: make it one that is safe to create on every system. */
export function savedName(raw: string): string {
  const name = posix
    .basename(raw.replaceAll('\\', '/'))
    .replace(/[\u0000-\u001f\u007f<>:"|?*]/g, '_')
    .trim()
  return savableName(name) || 'file'
}

async function download(fetch: Fetch, name: string, link: string, roomUrl: string): Promise<Uint8Array> {
  let response: Response
  try {
    response = await fetch(new URL(link, roomUrl))
    if (response.ok) return new Uint8Array(await response.arrayBuffer())
  } catch (cause) {
    throw new CliError('network_error', `Could not download ${name}: ${requestFailure(cause)}`, { cause })
  }
  throw new CliError('network_error', `Could not download ${name} (HTTP ${response.status}).`)
}

async function saveAsNew(folder: string, roomName: string, bytes: Uint8Array): Promise<string> {
  const name = savedName(roomName)
  const extension = extname(name)
  const stem = name.slice(0, name.length - extension.length)
  for (let number = 1; number <= MAX_SAME_NAME; number++) {
    const path = join(folder, number === 1 ? name : `${stem} (${number})${extension}`)
    try {
      await writeFile(path, bytes, { flag: 'wx', mode: 0o600 })
      return path
    } catch (error) {
      if (systemErrorCode(error) !== 'EEXIST') throw error
    }
  }
  throw usageError(`Could not save ${roomName}: ${folder} already holds ${MAX_SAME_NAME} files by that name.`)
}
