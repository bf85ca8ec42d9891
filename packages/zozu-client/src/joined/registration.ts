import { rmdir } from 'node:fs/promises'
import { dirname } from 'node:path'
import { withFileLocks } from '@varlo/protocol/node/fileLocks'
import { type HookBlock, withGroups, withoutGroups } from './hookBlock'
import { stopKeeper } from './keeperProcess'
import {
  type Join,
  listJoined,
  type RecordedHooks,
  readJoined,
  readKeeperPid,
  removeJoinedFiles,
  saveJoined,
} from './sessionFiles'
import { addHooks, removeHooks } from './settingsFile'
import { keepOutOfGit, type SettingsPlace } from './settingsPlace'

// The sessions of one project share a settings file. A group stays in it as long as any of them records it, so their
// records are read and written under that file's lock too.

export interface WantedHooks extends SettingsPlace {
  block: HookBlock
}

/** Saves a join and its hooks, in place of an earlier join of the same session. */
export function registerJoin(join: Join, want?: WantedHooks): Promise<Join> {
  const { env, key } = join
  const recordedHooks = () => readJoined(env, key)?.session.hooks
  const files = [recordedHooks()?.file, want?.file].filter((file) => file !== undefined)
  return withSettingsFiles(files, async () => {
    const earlier = recordedHooks()
    const inSameFile = earlier?.file === want?.file ? earlier : undefined
    if (earlier && files.includes(earlier.file)) {
      const staying = inSameFile && want ? want.block : {}
      await release(join, { ...earlier, block: withoutGroups(earlier.block, staying) })
    }
    const session = { ...join.session, hooks: want && (await add(join, want, inSameFile)) }
    try {
      if (want && !want.shared && session.hooks?.created) await keepOutOfGit(want.file)
      await saveJoined(env, key, session)
    } catch (error) {
      // Without a record nobody would ever take these hooks out again.
      if (session.hooks) await release(join, session.hooks)
      throw error
    }
    return { env, key, session }
  })
}

/** One step under the lock: two sessions leaving at once would otherwise each leave the groups in for the other. */
export function releaseJoin(join: Join): Promise<void> {
  const { env, key, session } = join
  return withSettingsFiles(session.hooks ? [session.hooks.file] : [], async () => {
    const fresh = readJoined(env, key)?.session ?? session
    if (fresh.token !== session.token) return
    // The keeper comes here too when it hears of the run's end. Stopped any later, it could die holding the lock.
    await stopKeeper(readKeeperPid(env, key), key)
    if (fresh.hooks) await release(join, fresh.hooks)
    await removeJoinedFiles(env, key)
  })
}

/** A lock makes the folder that it lies in, which must not stay in the project once nothing else is there. */
async function withSettingsFiles<T>(files: string[], work: () => Promise<T>): Promise<T> {
  try {
    return await withFileLocks(files, work)
  } finally {
    await Promise.allSettled(files.map((file) => rmdir(dirname(file))))
  }
}

async function add(join: Join, { file, block }: WantedHooks, earlier?: RecordedHooks): Promise<RecordedHooks> {
  const textBefore = await addHooks(file, block)
  // Once a join has changed the file, only that join's record knows how it looked.
  const predecessor = earlier ?? othersUsing(join, file)[0]?.hooks
  const original = predecessor ? predecessor.original : textBefore
  return { file, block, created: textBefore === undefined || earlier?.created === true, original }
}

async function release(join: Join, hooks: RecordedHooks): Promise<void> {
  const others = othersUsing(join, hooks.file)
  const stillUsed = others.map((other) => other.hooks.block).reduce(withGroups, {})
  const block = withoutGroups(hooks.block, stillUsed)
  if (Object.keys(block).length > 0)
    await removeHooks({ ...hooks, block, created: hooks.created && others.length === 0 })
  if (!hooks.created) return
  for (const heir of others.filter((other) => !other.hooks.created)) {
    await saveJoined(join.env, heir.key, { ...heir.session, hooks: { ...heir.hooks, created: true } })
  }
}

function othersUsing(join: Join, file: string) {
  return listJoined(join.env).flatMap(({ key, session }) =>
    key !== join.key && session.hooks?.file === file ? [{ key, session, hooks: session.hooks }] : [],
  )
}
