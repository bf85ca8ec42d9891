import { useEffect, useEffectEvent, useLayoutEffect, useRef } from 'react'
import { bodyKey, type CharacterState, type Look, rigState } from './looks'
import type { RigState } from './poses'
import { Char } from './vell-rig'
import './CharacterView.css'

const REACTION_MS = 2600

/** A state shown for a moment. Each new `at` is a new reaction. */
export interface Reaction {
  state: RigState
  at: number
}

export interface CharacterViewProps {
  character?: Look | null
  /** Shows the mascot instead of a look. */
  vell?: boolean
  state?: CharacterState
  size?: number
  label: string
  title?: string
  /** Moves fully, and for a minute. Others rest after some seconds, and at once when they are idle or done. */
  lively?: boolean
  /** Appears at rest. A change of state or a reaction still moves it. */
  still?: boolean
  reaction?: Reaction
}

export function CharacterView({
  character,
  vell = false,
  state,
  size = 28,
  label,
  title,
  lively = false,
  still = false,
  reaction,
}: CharacterViewProps) {
  const host = useRef<HTMLSpanElement>(null)
  const rig = useRef<Char>(undefined)
  const kind = bodyKey(character, vell) ?? 'notetaker'
  const acc = vell ? undefined : (character?.accessory ?? undefined)
  const shownState = rigState(state)
  const readState = useEffectEvent(() => shownState)

  useLayoutEffect(() => {
    if (!host.current) return
    const made = new Char(host.current, { kind, acc, state: readState(), size, label, lively, settled: still })
    rig.current = made
    return () => made.discard()
  }, [kind, acc, size, label, lively, still])

  useEffect(() => rig.current?.setState(shownState), [shownState])

  const { state: reactionState, at: reactionAt } = reaction ?? {}
  useEffect(() => {
    if (reactionAt === undefined || !reactionState) return
    if (rig.current?.state === reactionState) rig.current.nudge()
    else rig.current?.setState(reactionState)
    const timer = setTimeout(() => rig.current?.setState(readState()), REACTION_MS)
    return () => clearTimeout(timer)
  }, [reactionState, reactionAt])

  return (
    <span className="cast" role="img" aria-label={label} title={title} style={{ width: size, height: size }}>
      <span ref={host} aria-hidden />
    </span>
  )
}
