import { fakeMedia } from '../../app/desktop'
import { DEFAULT_DEVICE } from './deviceKinds'

/** Chromium's audio contexts have this too, though the standard's types don't say so yet. */
type Output = (HTMLMediaElement | AudioContext) & { setSinkId?(id: string): Promise<void> }

export async function playOn(output: Output, speaker: string): Promise<void> {
  if (!fakeMedia) await output.setSinkId?.(speaker === DEFAULT_DEVICE ? '' : speaker)
}
