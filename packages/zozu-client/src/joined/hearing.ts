import { codexHomeOf, hasControlSocket } from '@varlo/protocol/node/codexHome'
import type { Env } from '../home'
import { homeWords, hookProgram } from '../self'
import { announcedChannel } from './channelAnnouncement'
import { namesChannel, varloChannelNames } from './claudeChannels'
import { isThreadLoaded } from './codexDelivery'
import { type ClaudeLaunch, claudeLaunch, type HarnessProcess } from './harnessProcess'
import { claudeHooks, sessionEndOnly } from './hookBlock'
import type { WantedHooks } from './registration'
import type { Via } from './sessionFiles'
import { localSettingsRoot, settingsFileFor } from './settingsPlace'

export interface Hearing {
  via: Via
  hooks?: WantedHooks
  codexHome?: string
  /** Why it isn't the usual way. */
  note?: string
}

interface Wish {
  hooks: boolean
  channel?: boolean
}

interface Surroundings {
  env: Env
  cwd: string
  sessionRef: string
  harnessProcess?: HarnessProcess
}

/** The best way there is to get room messages into this session. */
export async function chooseHearing(harness: string, wish: Wish, around: Surroundings): Promise<Hearing> {
  if (harness === 'claude-code') return forClaude(wish, around)
  if (harness !== 'codex') return { via: 'inbox' }
  const codexHome = codexHomeOf(around.env)
  if (!wish.hooks) return { via: 'inbox', codexHome }
  if (hasControlSocket(codexHome)) {
    if ((await isThreadLoaded(codexHome, around.sessionRef)) !== false) return { via: 'codex', codexHome }
    const note = `This session doesn't run on Codex's app server in ${codexHome}, so messages can't be put into it.`
    return { via: 'inbox', codexHome, note }
  }
  const note =
    `Codex's app server isn't running in ${codexHome} (a session started with --no-daemon has none), ` +
    "so messages can't be put into this session."
  return { via: 'inbox', codexHome, note }
}

async function forClaude(wish: Wish, { env, cwd, sessionRef, harnessProcess }: Surroundings): Promise<Hearing> {
  const launch = claudeLaunch(harnessProcess?.args ?? '')
  const primary = harnessProcess?.cwd ?? (env.CLAUDE_PROJECT_DIR || cwd)
  const place = wish.hooks ? await settingsFileFor(primary, launch.settingSources) : undefined
  const hooks = place && { ...place, block: claudeHooks(hookProgram(env), homeWords(env)) }
  const isAnnounced = announcedChannel(env, sessionRef) !== undefined
  if (wish.channel || (wish.hooks && isAnnounced && (await loadsChannel(env, primary, launch)))) {
    const note = isAnnounced
      ? undefined
      : 'No varlo-mcp --channel runs for this session yet: messages wait until it does.'
    return { via: 'channel', hooks: hooks && { ...hooks, block: sessionEndOnly(hooks.block) }, note }
  }
  if (!wish.hooks) return { via: 'inbox' }
  const flag = `--setting-sources ${launch.settingSources?.join(',')}`
  if (!hooks) {
    return { via: 'inbox', note: `This session reads no project settings (${flag}), so no hooks could be added.` }
  }
  if (!hooks.shared) return { via: 'hooks', hooks }
  const note =
    `This session doesn't read .claude/settings.local.json (${flag}), ` +
    `so the hooks went in the shared ${hooks.file}; varlo leave takes them out.`
  return { via: 'hooks', hooks, note }
}

async function loadsChannel(env: Env, primary: string, launch: ClaudeLaunch): Promise<boolean> {
  if (launch.devChannels.length === 0) return false
  const folders = [primary, await localSettingsRoot(primary)]
  return namesChannel(launch.devChannels, await varloChannelNames(env, folders, launch))
}
