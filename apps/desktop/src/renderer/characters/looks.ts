import type { CharacterColor } from '@varlo/backend/lib/characters'
import type { TaskState } from '../lib/states'
import { BODIES, bodyOf } from './bodies'
import type { RigState } from './poses'

export type CharacterState = TaskState | 'idle'

/** An agent's look, as the room keeps it. */
export interface Look {
  body: string
  /** An id of `COLOR_OPTIONS`, or two tones as "#rrggbb,#rrggbb", the light one first. */
  color: string
  accessory?: string | null
}

export const BODY_OPTIONS = [
  { id: 'notetaker', label: 'Squircle' },
  { id: 'deploy', label: 'Pill' },
  { id: 'hermes', label: 'Rounded triangle' },
  { id: 'scribe', label: 'Circle' },
  { id: 'chief', label: 'Tall' },
  { id: 'watch', label: 'Blob' },
] as const

export const TOOL_OPTIONS = [
  { id: 'notetaker', label: 'Headphones' },
  { id: 'deploy', label: 'Wrench' },
  { id: 'hermes', label: 'Glasses' },
  { id: 'scribe', label: 'Pencil' },
  { id: 'chief', label: 'Clipboard' },
  { id: 'watch', label: 'Lantern' },
] as const

export const COLOR_OPTIONS = [
  { id: 'sage', c1: '#B5CBA3', c2: '#93AD81' },
  { id: 'blue', c1: '#7E9DEB', c2: '#5878D2' },
  { id: 'coral', c1: '#F09A85', c2: '#D9725F' },
  { id: 'lilac', c1: '#BDA8EA', c2: '#987FD6' },
  { id: 'sand', c1: '#F0DDBC', c2: '#D9BE93' },
  { id: 'gold', c1: '#F6CD6E', c2: '#E2AC43' },
  { id: 'teal', c1: '#86D0C4', c2: '#5DB0A3' },
  { id: 'pink', c1: '#EFA6BC', c2: '#D47F99' },
] as const satisfies { id: CharacterColor; c1: string; c2: string }[]

/** The light and the shade tone of a look's colour. */
export function colorPair(color?: string | null): { c1: string; c2: string } {
  const named = COLOR_OPTIONS.find(({ id }) => id === color)
  const [c1, c2] = color?.split(',') ?? []
  if (!named && c1 && c2) return { c1, c2 }
  const option = named ?? COLOR_OPTIONS[0]
  return { c1: option.c1, c2: option.c2 }
}

/** The rig's body for a look, added to `BODIES` when it is first needed. */
export function bodyKey(look: Look | null | undefined, vell = false): string | undefined {
  if (vell) return 'vell'
  if (!look) return undefined
  const { c1, c2 } = colorPair(look.color)
  const key = ['custom', look.body, c1, c2].join('-')
  BODIES[key] ??= { ...bodyOf(look.body), c1, c2, antenna: 0 }
  return key
}

const SHOWN: Record<CharacterState, RigState> = {
  working: 'working',
  waiting: 'waiting',
  done: 'done',
  failed: 'blocked',
  stopped: 'idle',
  unknown: 'idle',
  not_started: 'idle',
  idle: 'idle',
}

/** What a character shows for a run's state. */
export function rigState(state: CharacterState = 'idle'): RigState {
  // A newer room may know more states.
  return SHOWN[state] ?? 'idle'
}
