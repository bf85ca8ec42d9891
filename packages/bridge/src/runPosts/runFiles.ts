// A file is read twice, by the command and by the bridge, so that the bridge sends only what the command could read.
import { createHash } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { readFile, stat } from 'node:fs/promises'
import { basename, resolve } from 'node:path'
import { RUN_SAY_FILE_BYTES_MAX } from '@varlo/protocol/attachments'
import { isRecord } from '@varlo/protocol/isRecord'
import { failureReason } from '../link/failureReason'
import { LocalRequestError } from '../local/localErrors'

export const MESSAGE_FILES_MAX = 10
export const TOO_MANY_FILES = `A message can carry at most ${MESSAGE_FILES_MAX} files.`
const MB = 1024 * 1024

export type RunFile = { path: string; size: number; sha256: string }

export class RunFileError extends LocalRequestError {
  override name = 'RunFileError'
}

/** The command's reading. */
export async function describeRunFile(given: string, cwd = process.cwd()): Promise<RunFile> {
  const path = resolve(cwd, given)
  try {
    const found = await stat(path)
    if (!found.isFile()) throw new RunFileError(`${given} isn't a file.`)
    refuseTooLarge(given, found.size)
    const digest = createHash('sha256')
    const stream = createReadStream(path, { highWaterMark: MB })
    for await (const chunk of stream) digest.update(chunk)
    return { path, size: stream.bytesRead, sha256: digest.digest('hex') }
  } catch (cause) {
    if (cause instanceof RunFileError) throw cause
    throw new RunFileError(`Can't read ${given}: ${failureReason(cause)}`, { cause })
  }
}

/** The `files` of a local request. */
export function runSayFiles(value: unknown): RunFile[] {
  if (value === undefined) return []
  if (!Array.isArray(value)) throw new RunFileError('files must be a list.')
  if (value.length > MESSAGE_FILES_MAX) throw new RunFileError(TOO_MANY_FILES)
  return value.map((item: unknown) => {
    const { path, size, sha256 } = isRecord(item) ? item : {}
    const isSize = typeof size === 'number' && Number.isSafeInteger(size) && size >= 0
    const isDigest = typeof sha256 === 'string' && /^[0-9a-f]{64}$/.test(sha256)
    if (typeof path === 'string' && path && isSize && isDigest) return { path, size, sha256 }
    throw new RunFileError('Each file needs its path, size and sha256.')
  })
}

/** The bridge's reading. */
export async function readRunFile({ path, size, sha256 }: RunFile): Promise<Uint8Array> {
  const name = basename(path)
  refuseTooLarge(name, size)
  const found = await stat(path).catch(() => undefined)
  const bytes = found?.isFile() && found.size === size ? await readFile(path).catch(() => undefined) : undefined
  if (!bytes) throw new RunFileError(`${name} changed or went away after the command read it. Send it again.`)
  if (createHash('sha256').update(bytes).digest('hex') === sha256) return bytes
  throw new RunFileError(`${name} changed after the command read it. Send it again.`)
}

function refuseTooLarge(name: string, size: number): void {
  if (size <= RUN_SAY_FILE_BYTES_MAX) return
  throw new RunFileError(
    `${name} is ${Math.ceil(size / MB)} MB. A run sends files up to ${RUN_SAY_FILE_BYTES_MAX / MB} MB ` +
      '(images up to 20 MB); share a link to it instead.',
  )
}
