import { api } from '@varlo/backend/api'
import { type MouseEvent, type ReactNode, useRef, useState } from 'react'
import { Button } from '../../components/Button'
import { Face, HarnessMark } from '../../components/Faces'
import { Heading } from '../../components/Heading'
import { Popover } from '../../components/Popover'
import { PairFaces, PersonFace } from '../../components/pairs/PairFaces'
import { Row } from '../../components/Row'
import { Tip } from '../../components/Tip'
import { hasEnded, isYou } from '../../lib/pairs'
import { thePair } from '../../lib/pairs/pairWords'
import type { Pair } from '../../lib/room/records'
import { useAccountAct } from '../../lib/session'

const FACE_SIZE = 24

const CONFIRMATIONS = {
  leave: {
    text: "Leave this Pair? You can't read it after, and your runs in it leave with you. If one person is left, it ends.",
    button: 'Leave',
  },
  end: {
    text: 'End this Pair for everyone? Its runs leave, its codes stop working and nobody can write in it. Everyone can still read it.',
    button: 'End Pair',
  },
}

type Way = keyof typeof CONFIRMATIONS

interface PairPeopleProps {
  pair: Pair
  onLeaving: () => void
  onLeft: () => void
  /** The room didn't let the person leave. */
  onStay: () => void
}

export function PairPeople({ pair, onLeaving, onLeft, onStay }: PairPeopleProps) {
  const [isOpen, setOpen] = useState(false)
  const [asked, setAsked] = useState<Way>()
  const opener = useRef<HTMLElement>(null)
  const leave = useAccountAct(api.pairs.leave)
  const end = useAccountAct(api.pairs.end)
  const { pairId, people } = pair

  function changeOpen(open: boolean) {
    setOpen(open)
    setAsked(undefined)
  }

  const ask = (way: Way) => (event: MouseEvent<HTMLButtonElement>) => {
    opener.current = event.currentTarget
    setAsked(way)
  }

  function stay() {
    opener.current?.focus()
    setAsked(undefined)
  }

  const ways = {
    async leave() {
      onLeaving()
      if (await leave({ pairId })) onLeft()
      else onStay()
    },
    async end() {
      if (await end({ pairId })) changeOpen(false)
    },
  }

  const name = `Who's in this Pair, ${people.length} ${people.length === 1 ? 'person' : 'people'}`
  const trigger = (
    <Tip label="Who's in this Pair" disabled={isOpen}>
      <Button variant="quiet" flush="end">
        <PairFaces pair={pair} size={FACE_SIZE} />
        <span aria-hidden>{people.length}</span>
        <span className="unseen">{name}</span>
      </Button>
    </Tip>
  )

  return (
    <Popover
      label={`Who's in ${thePair(pair)}`}
      className="pair-popover pair-people"
      align="end"
      offset={6}
      open={isOpen}
      onOpenChange={changeOpen}
      trigger={trigger}
    >
      <WhoIsIn pair={pair} />
      <hr className="menu-line" />
      {/* They stay, so that the button that confirms doesn't come under the pointer. */}
      <Row icon="exit" data-focus-heir aria-expanded={asked === 'leave'} onClick={ask('leave')}>
        Leave this Pair
      </Row>
      {!hasEnded(pair) && (
        <Row icon="stop" aria-expanded={asked === 'end'} onClick={ask('end')}>
          End this Pair for everyone
        </Row>
      )}
      {asked && (
        <div key={asked} className="pair-stack pair-confirm">
          <p role="alert">{CONFIRMATIONS[asked].text}</p>
          <div className="pair-buttons">
            <Button variant="destroy" onClick={ways[asked]}>
              {CONFIRMATIONS[asked].button}
            </Button>
            <Button autoFocus onClick={stay}>
              Cancel
            </Button>
          </div>
        </div>
      )}
    </Popover>
  )
}

function WhoIsIn({ pair }: { pair: Pair }) {
  const { people, runs, agents } = pair
  const names = new Map(people.map(({ id, name }) => [id, `${name}'s`]))
  return (
    <>
      <Group title="People">
        {people.map((person) => (
          <Entry key={person.id} name={person.name} note={isYou(person) ? 'You' : undefined}>
            <PersonFace person={person} size={FACE_SIZE} />
          </Entry>
        ))}
      </Group>
      {runs.length > 0 ? (
        <Group title="Live runs">
          {runs.map(({ id, label, harness }) => (
            <Entry key={id} name={label} note="Live">
              <HarnessMark harness={harness} state="working" size={FACE_SIZE} />
            </Entry>
          ))}
        </Group>
      ) : (
        <p className="help">{hasEnded(pair) ? 'Runs left when this Pair ended.' : 'No live runs.'}</p>
      )}
      {agents.length > 0 && (
        <Group title="Agents">
          {agents.map(({ id, name, person }) => (
            <Entry key={id} name={name} note={person && names.get(person)}>
              <Face who={{ name, kind: 'agent' }} size={FACE_SIZE} />
            </Entry>
          ))}
        </Group>
      )}
    </>
  )
}

function Group({ title, children }: { title: string; children: ReactNode }) {
  return (
    <>
      <Heading>{title}</Heading>
      <ul aria-label={title}>{children}</ul>
    </>
  )
}

function Entry({ name, note, children }: { name: string; note: string | undefined; children: ReactNode }) {
  return (
    <li>
      <span aria-hidden>{children}</span>
      <span className="grow cut">{name}</span>
      {note && <span className="small hush cut">{note}</span>}
    </li>
  )
}
