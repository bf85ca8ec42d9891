import { isRecord } from '@varlo/protocol/isRecord'
import { messageOf } from '@varlo/protocol/messageOf'
import { readIfThere } from '@varlo/protocol/node/readIfThere'
import { replaceFile } from '@varlo/protocol/node/replaceFile'
import { Queue } from '@varlo/protocol/queue'
import { CliError, usageError } from '../../errors'

/** The only writer of one state file. Nothing guards a file against a second process: the last write wins. */
export class StateStore {
  readonly #writes = new Queue()

  constructor(readonly filePath: string) {}

  /** The document is asked for when its turn has come, so that no write puts back an older state. */
  save(getDocument: () => object): Promise<void> {
    return this.#writes.run(() =>
      replaceFile(this.filePath, `${JSON.stringify(getDocument(), null, 2)}\n`, 0o600).catch((cause) => {
        const what = `Could not save ${this.filePath}, so the same events come again: ${messageOf(cause)}.`
        throw new CliError('state_not_saved', `${what} Make room there, or name another --state-file.`, { cause })
      }),
    )
  }

  /** Never fails. */
  drain(): Promise<unknown> {
    return this.#writes.settled()
  }
}

/** Nothing when there is no such file. `kind` names it in refusals, such as "events state file". */
export async function readStateFile(path: string, kind: string): Promise<Record<string, unknown> | undefined> {
  const text = await readIfThere(path).catch((error) => Promise.reject(usageError(messageOf(error))))
  if (text === undefined) return undefined
  let document: unknown
  try {
    document = JSON.parse(text)
  } catch (error) {
    throw usageError(`Invalid JSON in ${kind} "${path}": ${messageOf(error)}`)
  }
  if (isRecord(document)) return document
  throw usageError(`Invalid ${kind} "${path}": expected a JSON object.`)
}

export function otherScopeError(path: string, stored: string, expected: string): Error {
  return usageError(`State file "${path}" belongs to (${stored}), not (${expected}). Use a separate --state-file.`)
}
