import { createStore } from '../react/store'
import { log } from '../reports/log'
import type { ChannelId } from '../room/records'
import { useCall } from './callContext'

export interface SwitchQuestion {
  from: ChannelId
  to: ChannelId
  answer(switches: boolean): void
}

/** The first is the one on screen. */
export const switchQuestions = createStore<SwitchQuestion[]>([])

/**
 * Every "Join" goes through this. People also click a voice room just to read it, so a running call is never moved
 * unasked. Resolves to false when they stay.
 */
export function useJoinCall(): (channelId: ChannelId) => Promise<boolean> {
  const { channelId: from, join } = useCall()
  return async (to) => {
    if (from && from !== to) {
      const switches = await askSwitch(from, to)
      log.info('call', switches ? 'switching calls' : 'staying in the call')
      if (!switches) return false
    }
    await join(to)
    return true
  }
}

function askSwitch(from: ChannelId, to: ChannelId): Promise<boolean> {
  return new Promise((resolve) => {
    const question: SwitchQuestion = {
      from,
      to,
      answer(switches) {
        switchQuestions.write(switchQuestions.read().filter((other) => other !== question))
        resolve(switches)
      },
    }
    switchQuestions.write([...switchQuestions.read(), question])
  })
}
