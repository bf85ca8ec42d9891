/*
 * Offers the choices of body, color and tool that make up an agent's look, and turns them into the
 * character that gets drawn and saved. The form's owner keeps the value; each choice sends back a
 * full copy with one part replaced.
 */
import { CharacterView } from '../../../characters/CharacterView'
import { BODY_OPTIONS, COLOR_OPTIONS, TOOL_OPTIONS } from '../../../characters/looks'
import { Choice } from '../../../components/Choice'
import { Field } from '../../../components/Field'

/**
 * Having no tool needs a value of its own to be selectable. It exists only among the choices: for
 * tool 'none', characterOf returns an accessory of undefined.
 */
const NO_TOOL = 'none'

const TOOLS = [...TOOL_OPTIONS, { id: NO_TOOL, label: 'None' } as const].map(({ id, label }) => ({ value: id, label }))

/**
 * Both gradient stops sit at 50%, which gives two halves with a sharp edge. The swatch has no
 * text, so the label names it for screen readers.
 */
const COLORS = COLOR_OPTIONS.map(({ id, c1, c2 }) => ({
  value: id,
  label: (
    <span
      className="agents-swatch"
      role="img"
      aria-label={`Color ${id}`}
      style={{ background: `linear-gradient(135deg, ${c1} 50%, ${c2} 50%)` }}
    />
  ),
}))

export interface LookChoices {
  body: (typeof BODY_OPTIONS)[number]['id']
  color: (typeof COLORS)[number]['value']
  tool: (typeof TOOLS)[number]['value']
}

export function characterOf({ body, color, tool }: LookChoices) {
  return { body, color, accessory: tool === NO_TOOL ? undefined : tool }
}

export function LookFields({ value, onChange }: { value: LookChoices; onChange: (look: LookChoices) => void }) {
  // Rebuilt at each render because the bodies are drawn in the color chosen at the time.
  const bodies = BODY_OPTIONS.map(({ id, label }) => ({
    value: id,
    label: <CharacterView character={{ body: id, color: value.color }} size={36} label={label} title={label} still />,
  }))
  return (
    <>
      <Field label="Body">
        <Choice
          className="agents-bodies"
          value={value.body}
          options={bodies}
          onChange={(body) => onChange({ ...value, body })}
        />
      </Field>
      <Field label="Color">
        <Choice value={value.color} options={COLORS} onChange={(color) => onChange({ ...value, color })} />
      </Field>
      <Field label="Tool">
        <Choice value={value.tool} options={TOOLS} onChange={(tool) => onChange({ ...value, tool })} />
      </Field>
    </>
  )
}
