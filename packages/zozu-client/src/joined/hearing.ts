import { codexHomeOf, hasControlSocket } from '@varlo/protocol/node/codexHome'
import type { Env } from '../home'
import { homeWords, hookProgram } from '../self'
import { isThreadLoaded } from './codexDelivery'
import { type HarnessProcess, settingSources } from './harnessProcess'
import { claudeHooks } from './hookBlock'
import type { WantedHooks } from './registration'
import type { Via } from './sessionFiles'
import { settingsFileFor } from './settingsPlace'

export interface Hearing {
  via: Via
  hooks?: WantedHooks
  codexHome?: string
  /** Why it isn't the usual way. */
  note?: string
}

interface Surroundings {
  env: Env
  cwd: string
  sessionRef: string
  harnessProcess?: HarnessProcess
}

/** The best way there is to get room messages into this session. */
export async function chooseHearing(harness: string, wantsDelivery: boolean, around: Surroundings): Promise<Hearing> {
  if (harness === 'claude-code' && wantsDelivery) return throughHooks(around)
  if (harness !== 'codex') return { via: 'inbox' }
  const codexHome = codexHomeOf(around.env)
  if (!wantsDelivery) return { via: 'inbox', codexHome }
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

async function throughHooks({ env, cwd, harnessProcess }: Surroundings): Promise<Hearing> {
  const sources = settingSources(harnessProcess?.args ?? '')
  const place = await settingsFileFor(harnessProcess?.cwd ?? (env.CLAUDE_PROJECT_DIR || cwd), sources)
  const flag = `--setting-sources ${sources?.join(',')}`
  if (!place)
    return { via: 'inbox', note: `This session reads no project settings (${flag}), so no hooks could be added.` }
  const hooks = { ...place, block: claudeHooks(hookProgram(env), homeWords(env)) }
  if (!place.shared) return { via: 'hooks', hooks }
  const note =
    `This session doesn't read .claude/settings.local.json (${flag}), ` +
    `so the hooks went in the shared ${place.file}; varlo leave takes them out.`
  return { via: 'hooks', hooks, note }
}
