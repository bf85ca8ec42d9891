import { type ComponentProps, memo, useState } from 'react'
import { Heading } from '../../../components/Heading'
import { Icon } from '../../../components/Icon'
import { Popover } from '../../../components/Popover'
import { Tip } from '../../../components/Tip'
import { useListKeys } from '../../../components/useListKeys'
import { restFocusOn } from '../../../lib/navigation/keepFocus'
import type { Conversation, MemberId } from '../../../lib/room/records'
import { SidePanel } from '../side/SidePanel'
import { PersonCard } from './PersonCard'
import { PersonFace } from './PersonFace'
import { byPresence, doingOf, GROUPS, groupOf, type PersonEntry } from './personEntries'
import { usePeople } from './usePeople'
import './people.css'

export const PeoplePanel = memo(function PeoplePanel({
  channel,
  onClose,
}: {
  channel: Conversation | undefined
  onClose: () => void
}) {
  const people = usePeople(channel)
  const onKeyDown = useListKeys()
  const [focusedId, setFocusedId] = useState<MemberId>()
  const [chosen, setChosen] = useState<{ memberId: MemberId; row: HTMLElement; place: DOMRect; byKey: boolean }>()
  const find = (memberId?: MemberId) => people.find(({ member }) => member.memberId === memberId)
  const tabStop = find(focusedId) ?? people.find(({ me }) => me)
  const carded = find(chosen?.memberId)
  // A card that answers late must not close the next person's.
  const closeCard = () => setChosen((open) => (open === chosen ? undefined : open))
  /** Whoever came with the mouse writes on elsewhere: at the next space the row would open the card again. */
  function leaveStatus() {
    const panel = chosen?.row.closest('aside')
    if (panel && !chosen?.byKey) restFocusOn(panel)
    closeCard()
  }
  const inGroup = (id: string) => people.filter((person) => groupOf(person) === id).sort(byPresence)

  return (
    <SidePanel
      label="People"
      icon="people"
      title="People"
      beside={<span title={`${inGroup('online').length} online`}>{people.length}</span>}
      closeLabel="Close people"
      onClose={onClose}
      narrow
    >
      <div className="people" role="listbox" aria-label="People" onKeyDown={onKeyDown}>
        {GROUPS.map(({ id, label }) => ({ id, label, entries: inGroup(id) }))
          .filter(({ entries }) => entries.length > 0)
          .map(({ id, label, entries }) => (
            <fieldset key={id} aria-labelledby={`people-${id}`} data-group={id}>
              {/* A listbox holds no headings, so this one only names its group. */}
              <div aria-hidden>
                <Heading id={`people-${id}`}>{`${label} ${entries.length}`}</Heading>
              </div>
              {entries.map((person) => (
                <PersonRow
                  key={person.member.memberId}
                  person={person}
                  tabIndex={person === tabStop ? 0 : -1}
                  onFocus={() => setFocusedId(person.member.memberId)}
                  // The place, not the row: that moves to another group when its person comes or goes.
                  onClick={({ currentTarget: row, detail: clickCount }) =>
                    setChosen({
                      memberId: person.member.memberId,
                      row,
                      place: row.getBoundingClientRect(),
                      byKey: clickCount === 0,
                    })
                  }
                />
              ))}
            </fieldset>
          ))}
      </div>
      {chosen && carded && (
        <Popover
          key={chosen.memberId}
          open
          label={carded.member.name}
          className="person-card"
          anchor={chosen.place}
          side="left"
          offset={8}
          finalFocus={() => !chosen.row.closest('[data-focus-rests]') && chosen.row}
          onOpenChange={closeCard}
        >
          <PersonCard person={carded} onStatusSet={leaveStatus} onDone={closeCard} />
        </Popover>
      )}
    </SidePanel>
  )
})

function PersonRow({ person, ...button }: ComponentProps<'button'> & { person: PersonEntry }) {
  const { member, me, agent, inCall } = person
  const doing = doingOf(person)
  return (
    <Tip label={[member.name, doing].filter(Boolean).join(': ')} side="left">
      <button {...button} type="button" role="option" className="person" aria-selected={false} data-name={member.name}>
        <span aria-hidden>
          <PersonFace person={person} size={32} />
        </span>
        <span className="grow">
          <span className="person-name cut">
            {member.name}
            {me && <span className="hush"> (you)</span>}
            {doing && <span className="unseen">,</span>}
          </span>
          <span className="person-line cut">
            {inCall && <Icon name="volume" size={12} className="person-in-call" />}
            {agent && !member.status && !inCall ? (
              <span className="state" data-state={agent.state}>
                {doing}
              </span>
            ) : (
              doing
            )}
          </span>
        </span>
      </button>
    </Tip>
  )
}
