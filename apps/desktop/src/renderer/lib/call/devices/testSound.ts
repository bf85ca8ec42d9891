/*
 * Plays three short rising notes on a chosen speaker, so that a person can hear whether it works.
 * The hook runs the sound through useOneAtATime and logs a failure instead of throwing it.
 */
import { useOneAtATime } from '../../react/oneAtATime'
import { log } from '../../reports/log'
import { DEFAULT_DEVICE } from './deviceKinds'
import { playOn } from './playOn'
import { loggedChoice } from './savedDevices'

const NOTES_HZ = [523, 659, 784]
const PLAYS_FOR_MS = 1000

export function useTestSound(speaker: string): { playing: boolean; play(): void } {
  const [alone, playing] = useOneAtATime()
  function play() {
    log.info('devices', 'speaker test', { choice: loggedChoice(speaker) })
    alone(() => playTestSound(speaker)).catch(() => log.warn('devices', 'speaker test failed'))
  }
  return { playing, play }
}

async function playTestSound(speaker: string): Promise<void> {
  const context = new AudioContext()
  try {
    if (speaker !== DEFAULT_DEVICE) await playOn(context, speaker)
    for (const [index, frequency] of NOTES_HZ.entries()) {
      // Notes start 0.05, 0.23 and 0.41 seconds ahead. The last one stops at about 0.86, within
      // the second that the context is kept open.
      const at = context.currentTime + 0.05 + 0.18 * index
      const oscillator = new OscillatorNode(context, { frequency })
      const volume = context.createGain()
      // An exponential ramp can't reach zero, so the note fades to a value too quiet to notice.
      volume.gain
        .setValueAtTime(0, at)
        .linearRampToValueAtTime(0.18, at + 0.01)
        .exponentialRampToValueAtTime(0.0004, at + 0.4)
      oscillator.connect(volume).connect(context.destination)
      oscillator.start(at)
      oscillator.stop(at + 0.45)
    }
    await new Promise((resolve) => setTimeout(resolve, PLAYS_FOR_MS))
  } finally {
    await context.close().catch(() => {})
  }
}
