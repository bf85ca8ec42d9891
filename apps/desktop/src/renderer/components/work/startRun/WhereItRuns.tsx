import { threadRefusal } from '@varlo/backend/lib/harnesses'
import { Choice } from '../../Choice'
import { Field } from '../../Field'
import type { Choices } from './choices'

interface WhereItRunsProps {
  choices: Choices
  onChange: (change: Partial<Choices>) => void
}

export function WhereItRuns({ choices: { harness, via }, onChange }: WhereItRunsProps) {
  const refusal = threadRefusal(harness)
  const options = [
    { value: 'terminal', label: 'In a shared terminal' },
    { value: 'thread', label: 'As a T3 Code thread', disabled: Boolean(refusal), hint: refusal },
  ] as const
  return (
    <Field label="Where it runs" help={refusal}>
      <Choice value={via} options={[...options]} onChange={(picked) => onChange({ via: picked })} />
    </Field>
  )
}
