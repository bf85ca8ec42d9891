import type { ScreenSource } from '../../../../shared/desktopInterface'
import { choiceOf, fpsOf, SHARE, type ShareQuality, windowsCaptureFps } from '../../../lib/call/media/quality'

export const SIXTY_FPS_NOTE =
  "60 fps uses more bandwidth and processing. If your computer or connection can't keep up, the frame rate drops and the share goes on."

/** "Balanced, 1080p, 30 fps". */
export function shareLine(quality: ShareQuality): string {
  const { label, preset } = SHARE[quality]
  return `${label}, ${choiceOf(quality) === 'source' ? 'native' : `${preset.height}p`}, ${fpsOf(quality)} fps`
}

export function windowsNote(sources: ScreenSource[], selected: ScreenSource | undefined): string | undefined {
  const hertz = Math.max(0, ...(selected ? [selected] : sources).map(({ refreshRate }) => refreshRate ?? 0))
  const fps = windowsCaptureFps(hertz)
  if (!fps) return undefined
  return `${selected ? 'This display' : 'Your fastest display'} runs at ${hertz} Hz. On Windows 11, a 60 fps share runs at about ${fps} fps.`
}
