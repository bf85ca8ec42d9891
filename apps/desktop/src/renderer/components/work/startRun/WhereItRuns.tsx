import { threadRefusal } from '@varlo/backend/lib/harnesses'
import { vudBlock } from '@varlo/backend/lib/machineRules'
import type { Machine } from '../../../lib/room/records'
import { Choice } from '../../Choice'
import { Field } from '../../Field'
import type { Choices } from './choices'

interface WhereItRunsProps {
  choices: Choices
  machine: Machine | undefined
  /** Some machine of the team has Vud. */
  offersVud: boolean
  onChange: (change: Partial<Choices>) => void
}

export function WhereItRuns({ choices: { harness, via }, machine, offersVud, onChange }: WhereItRunsProps) {
  const refusal = threadRefusal(harness)
  const block = offersVud ? vudBlock(machine) : undefined
  const options = [
    { value: 'terminal', label: 'In a shared terminal' },
    { value: 'thread', label: 'As a T3 Code thread', disabled: Boolean(refusal), hint: refusal },
    { value: 'vud', label: 'In Vud', disabled: Boolean(block), hint: block },
  ] as const
  const vudLine =
    via === 'vud' && machine
      ? `Opens a tab in Vud on ${machine.name}, in its Varlo Roda session, so whoever is at that machine sees it too. Answer approvals by typing in it.`
      : block
  return (
    <Field label="Where it runs" help={[refusal, vudLine].filter(Boolean).join(' ') || undefined}>
      <Choice
        value={via}
        options={options.filter(({ value }) => offersVud || value !== 'vud')}
        onChange={(picked) => onChange({ via: picked })}
      />
    </Field>
  )
}
