/*
 * Shows the faces of people and agents, the harness marks, the mascot and a crowd of characters,
 * with made-up data. Cast and Crowd hold separate states, both starting at idle, and hand them to
 * StateChoice, whose pick comes back through onChange and redraws whatever takes that state. In
 * Cast that is the row of harness marks, because the ringed faces walk through STATES by
 * themselves.
 */
import { useState } from 'react'
import { CharacterView } from '../characters/CharacterView'
import { BODY_OPTIONS, type CharacterState, COLOR_OPTIONS } from '../characters/looks'
import { VellMascot } from '../characters/VellMascot'
import { Button } from '../components/Button'
import { Choice } from '../components/Choice'
import { Face, FaceStack, HarnessMark, MemberFace } from '../components/Faces'
import { Halo } from '../components/Halo'
import { CUE_NAMES, playCue } from '../lib/signals/sound'
import { HARNESS_LABELS } from '../lib/words/format'
import { LineUp, Piece } from './Piece'

/**
 * Feeds both the ringed faces and the state picker, so a state added here turns up in both. The
 * const assertion keeps the literal types that CharacterState needs.
 */
const STATES = ['idle', 'working', 'waiting', 'failed', 'done'] as const
const SCOUT = { name: 'Scout', kind: 'agent', character: { body: 'watch', color: 'teal', accessory: 'watch' } } as const

/**
 * Pairs colours with bodies, colour by colour, then keeps the first five of each run of twelve:
 * indexes 0 to 4 stay, 5 to 11 go, 12 to 16 stay. The accessory reuses the body's id.
 */
const CROWD = COLOR_OPTIONS.flatMap(({ id: color }) =>
  BODY_OPTIONS.map(({ id: body }) => ({ body, color, accessory: body })),
).filter((_look, index) => index % 12 < 5)

export function Cast() {
  const [state, setState] = useState<CharacterState>('idle')
  return (
    <>
      <Piece title="People and agents">
        <LineUp>
          {STATES.map((ringState) => (
            <Halo key={ringState} state={ringState}>
              <Face who={SCOUT} state={ringState} size={40} />
            </Halo>
          ))}
          <MemberFace member={person('Maya Lindqvist')} size={32} presence={{ presence: 'active', label: 'Active' }} />
          <MemberFace member={person('Jonas Okafor')} size={32} presence={{ presence: 'away', label: 'Away' }} />
          <MemberFace member={person('Ana Duarte')} size={32} />
          <FaceStack>
            {['Priya Raman', 'Tomás Ferrer', 'Wen Li'].map((name) => (
              <Face key={name} who={person(name)} />
            ))}
          </FaceStack>
        </LineUp>
      </Piece>
      <Piece title="Tools">
        <LineUp>
          {Object.keys(HARNESS_LABELS).map((harness) => (
            <HarnessMark key={harness} harness={harness} state={state} size={32} />
          ))}
        </LineUp>
        <StateChoice state={state} onChange={setState} />
      </Piece>
      <Piece title="The mascot takes the mood of each sound">
        <LineUp>
          <VellMascot size={44} still />
          {CUE_NAMES.map((cue) => (
            <Button key={cue} small onClick={() => playCue(cue, { preview: true })}>
              {cue}
            </Button>
          ))}
        </LineUp>
      </Piece>
    </>
  )
}

/** Twenty characters at the roster's size: more than a busy team shows at once. */
export function Crowd() {
  const [state, setState] = useState<CharacterState>('idle')
  return (
    <div className="samples-sheet">
      <StateChoice state={state} onChange={setState} />
      <LineUp>
        {CROWD.map((look) => (
          <CharacterView key={look.body + look.color} character={look} state={state} size={40} label={look.body} />
        ))}
      </LineUp>
    </div>
  )
}

function StateChoice({ state, onChange }: { state: CharacterState; onChange: (state: CharacterState) => void }) {
  const options = STATES.map((value) => ({ value, label: value }))
  return <Choice aria-label="State" value={state} options={options} onChange={onChange} />
}

/**
 * The name doubles as the member id, so two people made with the same name would count as one.
 */
function person(name: string) {
  return { memberId: name, name, kind: 'person' } as const
}
