import { type BridgeConfig, bridgeHome, loadConfig, updateConfig, validateLimits } from '../config'
import { letsTeammatesDrive } from '../sharing/machineRules'
import { askBridgeIfRunning } from './runningBridge'
import { flag } from './words'

export async function limits(words: string[]): Promise<void> {
  const home = bridgeHome()
  const before = await loadConfig(home)
  const changed = (config: BridgeConfig) => validateLimits({ ...config.limits, ...changesOf(words) })
  if (words.length > 0 && !(await askBridgeIfRunning({ type: 'limits', limits: changed(before) }))) {
    await updateConfig(home, (config) => {
      config.limits = changed(config)
    })
  }
  const { limits, belongsTo } = await loadConfig(home)
  console.log(JSON.stringify(limits, null, 2))
  const isOpened = letsTeammatesDrive(limits.mostOpenAccess) && !letsTeammatesDrive(before.limits.mostOpenAccess)
  // Null on a machine of the whole team, which has no such person.
  if (isOpened && belongsTo !== null) {
    console.error('A teammate who is in control of a terminal here can now act as you on this computer.')
  }
}

/** An option without a value gives a limit that fails the check. */
function changesOf(words: string[]): object {
  const number = (name: string) => Number(flag(words, name)?.trim() || Number.NaN)
  return {
    ...(words.includes('--most-open-access') && { mostOpenAccess: flag(words, '--most-open-access') }),
    ...(words.includes('--slots') && { slots: number('--slots') }),
    ...(words.includes('--longest-profile-ms') && { longestProfileMs: number('--longest-profile-ms') }),
  }
}
