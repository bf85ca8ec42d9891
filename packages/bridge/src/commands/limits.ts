import { type BridgeConfig, bridgeHome, loadConfig, updateConfig, validateLimits } from '../config'
import { askBridgeIfRunning } from './runningBridge'
import { flag } from './words'

export async function limits(words: string[]): Promise<void> {
  const home = bridgeHome()
  const changed = (config: BridgeConfig) => validateLimits({ ...config.limits, ...changesOf(words) })
  if (words.length > 0 && !(await askBridgeIfRunning({ type: 'limits', limits: changed(await loadConfig(home)) }))) {
    await updateConfig(home, (config) => {
      config.limits = changed(config)
    })
  }
  console.log(JSON.stringify((await loadConfig(home)).limits, null, 2))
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
