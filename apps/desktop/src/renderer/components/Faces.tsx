import { type CSSProperties, type ReactNode, useState } from 'react'
import { CharacterView } from '../characters/CharacterView'
import type { CharacterState, Look } from '../characters/looks'
import { HARNESS_LABELS, harnessLabel, initials } from '../lib/words/format'
import { Icon } from './Icon'
import './Faces.css'

export { StateIcon } from './StateIcon'

const FACE_SIZE = 20

// Far enough apart to tell people by, and none of them the amber that means "needed".
const HUES = [20, 62, 125, 165, 215, 262, 300, 340]

/** Each tool has a body and colour of its own, so that roster, Inbox and threads read as one cast. */
export const HARNESS_CHARACTERS: Record<string, Look> = {
  'claude-code': { body: 'watch', color: 'gold', accessory: 'scribe' },
  codex: { body: 'deploy', color: 'sand', accessory: 'deploy' },
  'grok-build': { body: 'chief', color: 'blue', accessory: 'chief' },
  opencode: { body: 'scribe', color: 'teal', accessory: 'scribe' },
  cursor: { body: 'notetaker', color: 'pink', accessory: 'deploy' },
  'hermes-agent': { body: 'hermes', color: 'gold', accessory: 'hermes' },
  t3code: { body: 'scribe', color: 'lilac', accessory: 'scribe' },
}

export interface Who {
  name: string
  kind: 'person' | 'agent'
  avatarUrl?: string | null
  character?: Look | null
}

export interface FacePresence {
  presence: 'active' | 'away' | 'offline'
  label: string
}

interface FaceProps {
  /** A run's state, for a character to show. Give `unknown` as `working`. */
  state?: CharacterState
  size?: number
  title?: string
}

interface MemberFaceProps extends Omit<FaceProps, 'title'> {
  member: Who & { memberId: string }
  /** The team's members: an agent's look is taken from here. */
  members?: readonly { memberId: string; character?: Look | null }[]
  presence?: FacePresence
}

/** People are round; agents are their characters. */
export function Face({ who, state, size = FACE_SIZE, title = who.name }: FaceProps & { who: Who }) {
  if (who.kind === 'agent') {
    return <CharacterView character={who.character} state={state} size={size} label={who.name} title={title} still />
  }
  return (
    <span className="face" role="img" aria-label={who.name} title={title} style={faceStyle(size, hueOf(who.name))}>
      <Picture src={who.avatarUrl} fallback={initials(who.name)} />
    </span>
  )
}

export function Picture({ src, fallback }: { src?: string | null; fallback: string }) {
  const [failedSrc, setFailedSrc] = useState<string>()
  if (!src || src === failedSrc) return fallback
  return <img src={src} alt="" referrerPolicy="no-referrer" draggable={false} onError={() => setFailedSrc(src)} />
}

export function MemberFace({ member, members, presence, ...rest }: MemberFaceProps) {
  const character = members?.find(({ memberId }) => memberId === member.memberId)?.character
  const title = presence && `${member.name}, ${presence.label.toLowerCase()}`
  const face = <Face {...rest} who={{ ...member, character }} title={title} />
  if (!presence || presence.presence === 'offline' || member.kind === 'agent') return face
  return (
    <span className="face-with-presence">
      {face}
      <span className="presence" data-presence={presence.presence} role="img" aria-label={presence.label} />
    </span>
  )
}

/** `harness` is an id or a label. What has no character, such as a shell, gets a plain mark. */
export function HarnessMark({ harness, state, size = FACE_SIZE, title }: FaceProps & { harness: string }) {
  const id = Object.entries(HARNESS_LABELS).find(([, label]) => label === harness)?.[0] ?? harness
  const name = harnessLabel(id)
  if (Object.hasOwn(HARNESS_CHARACTERS, id)) {
    return (
      <Face who={{ name, kind: 'agent', character: HARNESS_CHARACTERS[id] }} state={state} size={size} title={title} />
    )
  }
  return (
    <span className="harness-mark" role="img" aria-label={name} title={title ?? name} style={faceStyle(size)}>
      <Icon name={id === 'space' ? 'machine' : 'terminal'} size={Math.round(size * 0.6)} />
    </span>
  )
}

/** A few faces that overlap. */
export function FaceStack({ children }: { children: ReactNode }) {
  return <span className="faces">{children}</span>
}

function faceStyle(size: number, hue?: number): CSSProperties & Record<`--${string}`, unknown> {
  return { '--size': `${size}px`, '--hue': hue }
}

// By name, which every record that shows a person carries, so that they have one tint everywhere.
function hueOf(name: string): number | undefined {
  const hash = [...name].reduce((sum, letter) => (sum * 31 + (letter.codePointAt(0) ?? 0)) % 9973, 0)
  return HUES[hash % HUES.length]
}
