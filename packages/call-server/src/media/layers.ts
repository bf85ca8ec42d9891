/** A picture is sent in up to three sizes, its layers, counted from the smallest. Sound has the one layer 0. */
export const LAYER_NAMES = ['q', 'h', 'f']

// A layer a little smaller than its place on screen looks as good as the next, at a quarter of the work.
const TOLERANCE = 0.9

interface Setting {
  disabled: boolean
  height: number
  quality: number
}

/** Nothing while the viewer doesn't show it. */
export function wantedLayer(layers: { height: number }[], setting?: Setting): number | undefined {
  const largest = Math.max(0, layers.length - 1)
  if (!setting) return largest
  if (setting.disabled) return undefined
  if (setting.height === 0) return Math.min(setting.quality, largest)
  const tooSmall = layers.filter(({ height }) => height < setting.height * TOLERANCE)
  return Math.min(tooSmall.length, largest)
}

/** A busy publisher leaves its largest layers out, and one that was stopped takes a moment to start. */
export function nearestLayer(wanted: number, flowing: number[]): number {
  const notLarger = flowing.filter((layer) => layer <= wanted)
  if (notLarger.length > 0) return Math.max(...notLarger)
  return flowing.length > 0 ? Math.min(...flowing) : wanted
}
