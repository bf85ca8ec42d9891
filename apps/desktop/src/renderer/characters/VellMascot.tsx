import { useEffect, useState } from 'react'
import { CUES, onCue } from '../lib/signals/sound'
import { CharacterView, type CharacterViewProps, type Reaction } from './CharacterView'

interface VellMascotProps extends Pick<CharacterViewProps, 'size' | 'state' | 'lively' | 'still'> {
  label?: string
  /** Takes the mood of every sound cue for a moment, also when sounds are off. */
  reacts?: boolean
}

export function VellMascot({ label = 'Vell', reacts = true, ...rest }: VellMascotProps) {
  const [reaction, setReaction] = useState<Reaction>()
  useEffect(() => {
    if (reacts) return onCue((cue) => setReaction({ state: CUES[cue].vell, at: Date.now() }))
  }, [reacts])
  return <CharacterView {...rest} vell label={label} reaction={reaction} />
}
