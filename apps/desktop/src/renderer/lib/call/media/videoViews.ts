export type VideoSource = 'camera' | 'screen'
export type VideoView = 'auto' | 'medium' | 'low'

export interface VideoChoice {
  view: VideoView
  label: string
  hint: string
  /** The highest layer to ask for. */
  quality?: number
}

export const HIGHEST_LAYER = 2

const AUTO: VideoChoice = { view: 'auto', label: 'Auto', hint: 'As much as the tile shows and your connection allows' }
const MEDIUM: VideoChoice = { view: 'medium', label: 'Medium', hint: "Less detail, whatever the tile's size" }
const LOW: VideoChoice = { view: 'low', label: 'Low', hint: 'The least detail, for a slow connection' }

/** How a viewer may watch a video that is sent in these layers. The top layer is what Auto reaches. */
export function videoChoices(layers: { quality: number; height: number }[] = [], simulcast = false): VideoChoice[] {
  const graded = simulcast ? layers.filter(({ quality }) => quality >= 0 && quality <= HIGHEST_LAYER) : []
  const lower = graded.toSorted((one, other) => other.quality - one.quality).slice(1)
  const choices = lower.map(({ quality, height }, index) => {
    const choice = index === lower.length - 1 ? LOW : MEDIUM
    return { ...choice, quality, label: height > 0 ? `${choice.label}, ${height}p` : choice.label }
  })
  return [AUTO, ...choices]
}

export function videoKey(join: string, source: VideoSource): string {
  return `${join}/${source}`
}
