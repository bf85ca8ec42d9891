import { type RuntimeMode, runtimeModeRank } from '@varlo/protocol'

export const MODE_META = {
  'approval-required': {
    label: 'Ask before acting',
    line: 'Asks before running commands or editing files.',
    icon: 'lock',
  },
  'auto-accept-edits': {
    label: 'Edit files without asking',
    line: 'Edits project files on its own and asks before running commands.',
    icon: 'edit',
  },
  auto: {
    label: 'Approve safe steps itself',
    line: 'A reviewer approves most requests and asks you about risky ones.',
    icon: 'sliders',
  },
  'full-access': {
    label: 'Full access',
    line: 'Runs commands and edits files anywhere on the machine without asking.',
    icon: 'alert',
  },
} as const satisfies Record<RuntimeMode, { label: string; line: string; icon: string }>

/** What `approval-required` is called for a terminal, which starts without flags. */
export const TERMINAL_DEFAULT_LABEL = 'As the machine sets it up'

export interface ModeLimits {
  cap?: RuntimeMode | undefined
  modes?: readonly RuntimeMode[] | undefined
  machineName?: string | undefined
}

/** Why a mode can't be picked, or nothing. */
export function modeBlock(mode: RuntimeMode, { cap, modes, machineName }: ModeLimits): string | undefined {
  if (cap && runtimeModeRank(mode) > runtimeModeRank(cap)) {
    return `${machineName ?? 'This machine'} allows up to ${MODE_META[cap].label}. Whoever it belongs to can allow more in Settings, Machines.`
  }
  if (modes && !modes.includes(mode)) return 'Not supported by this harness.'
  return undefined
}
