import { Choice } from '../../../components/Choice'
import { IconButton } from '../../../components/IconButton'
import { Picker } from '../../../components/Picker'
import { useCall, useCallQualityLimit } from '../../../lib/call/callContext'
import { SHARE, SHARE_QUALITIES, shareAllowed } from '../../../lib/call/media/quality'
import { videoKey } from '../../../lib/call/media/videoViews'
import { TileMenuButton, type TileSubject } from '../people/TileMenu'
import { shareLine } from './shareWords'
import './share.css'

interface ScreenToolsProps {
  join: string
  isLocal: boolean
  subject: TileSubject
  expanded: boolean
  onExpand: () => void
  popped: boolean
  onPop: () => void
}

export function ScreenTools({ join, isLocal, subject, expanded, onExpand, popped, onPop }: ScreenToolsProps) {
  // Dark in both themes, as the picture under them is.
  return (
    <div className="screen-tools" data-theme="dark">
      {isLocal ? <SentQuality /> : !popped && <StreamQuality join={join} />}
      <TileMenuButton subject={subject} />
      <IconButton
        small
        icon={popped ? 'expand' : 'layers'}
        label={popped ? 'Put the screen back on the stage' : 'Pop the screen out over the chat'}
        hint={popped ? 'Back to the stage' : 'Pop out over the chat'}
        data-held={popped || undefined}
        data-pop={join}
        onClick={onPop}
      />
      {!popped && (
        <IconButton
          small
          icon={expanded ? 'shrink' : 'expand'}
          label={expanded ? 'Shrink the screen' : 'Expand the screen'}
          hint={expanded ? 'Shrink' : 'Expand'}
          data-held={expanded || undefined}
          onClick={onExpand}
        />
      )}
    </div>
  )
}

function SentQuality() {
  const { shareQuality, changeShareQuality } = useCall()
  const limit = useCallQualityLimit()
  if (!shareQuality) return null
  const options = SHARE_QUALITIES.map((value) => {
    const disabled = !shareAllowed(value, limit)
    return { value, disabled, label: `${shareLine(value)}${disabled ? ' (above team limit)' : ''}` }
  })
  return (
    <div className="screen-quality" title={SHARE[shareQuality].summary}>
      <span aria-hidden>Quality</span>
      <Picker
        quiet
        aria-label="Quality"
        value={shareQuality}
        options={options}
        onChange={(quality) => void changeShareQuality(quality)}
      />
    </div>
  )
}

function StreamQuality({ join }: { join: string }) {
  const { videoChoicesFor, videoViews, setVideoView } = useCall()
  const choices = videoChoicesFor(join, 'screen')
  if (choices.length < 2) return null
  return (
    <div className="screen-quality">
      <span aria-hidden>Stream quality</span>
      <Choice
        aria-label="Stream quality"
        value={videoViews.get(videoKey(join, 'screen')) ?? 'auto'}
        options={choices.map(({ view, label, hint }) => ({
          value: view,
          label: label.split(',')[0],
          hint: `${label}: ${hint}`,
        }))}
        onChange={(view) => setVideoView(join, 'screen', view)}
      />
    </div>
  )
}
