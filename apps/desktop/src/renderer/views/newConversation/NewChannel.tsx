import { api } from '@varlo/backend/api'
import { type SyntheticEvent, useState } from 'react'
import { Button } from '../../components/Button'
import { Choice } from '../../components/Choice'
import { Input } from '../../components/Input'
import { MemberPicker, toggled } from '../../components/MemberPicker'
import { useNav } from '../../lib/navigation/nav'
import { useOneAtATime } from '../../lib/react/oneAtATime'
import type { MemberId } from '../../lib/room/records'
import { useAct, useSession } from '../../lib/session'
import { AnchoredPopover } from './AnchoredPopover'

const MAX_NAME_LENGTH = 80
const AUDIENCES = [
  { value: 'everyone', label: 'Everyone' },
  { value: 'private', label: 'Private' },
] as const

export function NewChannel({ anchor, onClose }: { anchor: HTMLElement; onClose: () => void }) {
  const { team, me, members } = useSession()
  const nav = useNav()
  const create = useAct(api.channels.create)
  const createPrivate = useAct(api.channels.createPrivate)
  const [alone, isBusy] = useOneAtATime()
  const [typed, setTyped] = useState('')
  const [audience, setAudience] = useState<(typeof AUDIENCES)[number]['value']>('everyone')
  const [memberIds, setMemberIds] = useState<MemberId[]>([])
  const name = typed.trim().replace(/^#/, '').trim()
  const isPrivate = audience === 'private'

  async function submit(event: SyntheticEvent) {
    event.preventDefault()
    const channelId = name && (await alone(() => (isPrivate ? createPrivate({ name, memberIds }) : create({ name }))))
    if (!channelId) return
    onClose()
    nav.go({ name: 'channel', channelId })
  }

  return (
    <AnchoredPopover anchor={anchor} onClose={onClose} label="New channel">
      <form onSubmit={submit}>
        <Input
          icon={isPrivate ? 'lock' : 'hash'}
          aria-label="Channel name"
          placeholder="release-plans"
          maxLength={MAX_NAME_LENGTH}
          value={typed}
          onChange={(event) => setTyped(event.target.value)}
        />
        <Choice aria-label="Who can see it" options={AUDIENCES} value={audience} onChange={setAudience} />
        <p className="help">
          {isPrivate
            ? "Only the people you add can see it, even admins. It can't be made public later."
            : `Visible to everyone in ${team.name}.`}
        </p>
        {isPrivate && (
          <MemberPicker
            candidates={members.filter(({ memberId }) => memberId !== me.memberId)}
            picked={memberIds}
            onToggle={(memberId) => setMemberIds(toggled(memberIds, memberId))}
          />
        )}
        <footer className="pick-foot">
          <p className="help grow">
            {isPrivate && (memberIds.length === 0 ? 'Only you so far.' : `${memberIds.length} selected.`)}
          </p>
          <Button type="submit" variant="primary" disabled={!name} pending={isBusy}>
            Create
          </Button>
        </footer>
      </form>
    </AnchoredPopover>
  )
}
