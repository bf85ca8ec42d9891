import { Choice } from '../../../components/Choice'
import { Field } from '../../../components/Field'
import {
  choiceOf,
  fpsOf,
  type QualityLimit,
  SHARE,
  SHARE_CHOICES,
  type ShareQuality,
  shareAllowed,
} from '../../../lib/call/media/quality'
import { aboveLimit } from '../controls/callWords'
import { SIXTY_FPS_NOTE } from './shareWords'

const SOURCE_RATES = [
  { value: 'source', label: '30 fps' },
  { value: 'source60', label: '60 fps' },
] as const

interface ShareQualityChoiceProps {
  value: ShareQuality
  onChange: (quality: ShareQuality) => void
  limit: QualityLimit
  windowsNote: string | undefined
}

export function ShareQualityChoice({ value, onChange, limit, windowsNote }: ShareQualityChoiceProps) {
  const isSixty = fpsOf(value) === 60
  const options = SHARE_CHOICES.map((choice) => ({
    value: choice,
    label: SHARE[choice].label,
    disabled: !shareAllowed(choice, limit),
  }))
  const tooHigh = aboveLimit(
    options.filter(({ disabled }) => disabled).map(({ label }) => label),
    limit,
  )
  return (
    <Field label="Quality">
      <div className="share-quality">
        <Choice value={choiceOf(value)} options={options} onChange={onChange} initialFocus />
        {choiceOf(value) === 'source' && (
          <Choice<ShareQuality>
            aria-label="Source frame rate"
            value={value}
            options={SOURCE_RATES}
            onChange={onChange}
          />
        )}
      </div>
      <p className="help">{isSixty ? `${SHARE[value].summary} ${SIXTY_FPS_NOTE}` : SHARE[value].summary}</p>
      {isSixty && windowsNote && <p className="help">{windowsNote}</p>}
      {tooHigh && <p className="help">{tooHigh}</p>}
    </Field>
  )
}
