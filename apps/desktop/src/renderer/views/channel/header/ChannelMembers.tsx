import { api } from '@varlo/backend/api'
import { useRef, useState } from 'react'
import { Button } from '../../../components/Button'
import { Tag } from '../../../components/Chip'
import { FaceStack, MemberFace } from '../../../components/Faces'
import { IconButton } from '../../../components/IconButton'
import { MemberPicker, toggled } from '../../../components/MemberPicker'
import { MenuSeparator } from '../../../components/Menu'
import { Popover } from '../../../components/Popover'
import { Row } from '../../../components/Row'
import { Tip } from '../../../components/Tip'
import { useNav } from '../../../lib/navigation/nav'
import type { Conversation, MemberId } from '../../../lib/room/records'
import { useAct, useSession, useZozuQuery } from '../../../lib/session'

const MAX_FACES = 3

type Mode = 'list' | 'add' | 'leave'

/** A private channel's members, behind a button of its header. */
export function ChannelMembers({ channel }: { channel: Conversation }) {
  const { me, members } = useSession()
  const inIt = channel.members ?? []
  const others = inIt.filter(({ memberId }) => memberId !== me.memberId)
  const button = (
    <Tip label="Members">
      <Button variant="quiet" aria-label={`Members, ${inIt.length}`}>
        <FaceStack>
          {(others.length > 0 ? others : inIt).slice(0, MAX_FACES).map((member) => (
            <MemberFace key={member.memberId} member={member} members={members} />
          ))}
        </FaceStack>
        {inIt.length}
      </Button>
    </Tip>
  )
  return (
    <Popover
      trigger={button}
      label={`Members of ${channel.name}`}
      className="channel-members"
      align="end"
      initialFocus={false}
    >
      <Membership channel={channel} />
    </Popover>
  )
}

function Membership({ channel }: { channel: Conversation }) {
  const [{ mode, before }, setModes] = useState<{ mode: Mode; before?: Mode }>({ mode: 'list' })
  const switchTo = (next: Mode) => () => setModes({ mode: next, before: mode })
  const leaveRow = useRef<HTMLButtonElement>(null)
  const isLeaving = mode === 'leave'

  function stay() {
    leaveRow.current?.focus()
    switchTo('list')()
  }

  if (mode === 'add') return <AddMembers channel={channel} onDone={switchTo('list')} />
  return (
    <>
      <h2>Members</h2>
      <MemberList channel={channel} />
      <MenuSeparator />
      <div className="pick-lists">
        <Row icon="plus" autoFocus={before === 'add'} onClick={switchTo('add')}>
          Add people
        </Row>
        {/* It stays, so that the button that confirms doesn't come under the pointer. */}
        <Row ref={leaveRow} icon="exit" aria-expanded={isLeaving} onClick={switchTo('leave')}>
          Leave {channel.name}
        </Row>
      </div>
      {isLeaving && <ConfirmLeaving channel={channel} onCancel={stay} />}
    </>
  )
}

function MemberList({ channel: { channelId, createdBy, members: listed = [] } }: { channel: Conversation }) {
  const { me, members, isAdmin } = useSession()
  const answer = useZozuQuery(api.channels.members, { channelId })
  const removeMember = useAct(api.channels.removeMember)
  const mayRemove = answer?.canRemove ?? (isAdmin || createdBy === me.memberId)
  return (
    <ul className="pick-lists" aria-label="Members">
      {(answer?.members ?? listed).map(({ memberId, name, kind }) => (
        <li key={memberId} className="channel-member">
          <MemberFace
            member={members.find((one) => one.memberId === memberId) ?? { memberId, name, kind }}
            members={members}
            size={24}
          />
          <span className="grow cut">
            {name} {kind === 'agent' && <Tag>Agent</Tag>}
          </span>
          <Tag>{memberId === createdBy ? 'Created it' : memberId === me.memberId && 'You'}</Tag>
          {mayRemove && memberId !== me.memberId && (
            <IconButton
              small
              icon="close"
              label={`Remove ${name}`}
              onClick={() => removeMember({ channelId, memberId })}
            />
          )}
        </li>
      ))}
    </ul>
  )
}

function AddMembers({ channel, onDone }: { channel: Conversation; onDone: () => void }) {
  const { members } = useSession()
  const addMembers = useAct(api.channels.addMembers)
  const [memberIds, setMemberIds] = useState<MemberId[]>([])

  async function add() {
    if (await addMembers({ channelId: channel.channelId, memberIds })) onDone()
  }

  return (
    <>
      <h2 className="cut">Add to {channel.name}</h2>
      <MemberPicker
        autoFocus
        candidates={members.filter(({ memberId }) => !channel.members?.some((inIt) => inIt.memberId === memberId))}
        picked={memberIds}
        onToggle={(memberId) => setMemberIds(toggled(memberIds, memberId))}
      />
      <footer className="pick-foot">
        <p className="help grow">New members see past messages.</p>
        <Button onClick={onDone}>Back</Button>
        <Button variant="primary" disabled={memberIds.length === 0} onClick={add}>
          Add
        </Button>
      </footer>
    </>
  )
}

function ConfirmLeaving({ channel, onCancel }: { channel: Conversation; onCancel: () => void }) {
  const { channelId, name, members = [] } = channel
  const nav = useNav()
  const leave = useAct(api.channels.leave)

  async function confirm() {
    if (await leave({ channelId })) nav.leaveChannel(channelId)
  }

  return (
    <>
      <p role="alert">
        Leave {name}?{' '}
        {members.length > 1 ? 'A member must add you back.' : 'You are its last member, so it is gone for good.'}
      </p>
      <footer className="pick-foot">
        <Button variant="destroy" onClick={confirm}>
          Leave
        </Button>
        <Button autoFocus onClick={onCancel}>
          Cancel
        </Button>
      </footer>
    </>
  )
}
