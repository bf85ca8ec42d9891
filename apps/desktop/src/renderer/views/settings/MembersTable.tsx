/*
 * Lists the team's members and lets admins change roles or remove people. A row saves a new role
 * directly, but removal goes through the table: the row reports its member, and the table opens a
 * confirmation for them. The rows come from the session's members, so the table keeps no copy that
 * would need updating after a change.
 */
import { api } from '@varlo/backend/api'
import { useState } from 'react'
import { Button } from '../../components/Button'
import { ConfirmDialog } from '../../components/ConfirmDialog'
import { MemberFace } from '../../components/Faces'
import { Picker } from '../../components/Picker'
import type { Member } from '../../lib/room/records'
import { useAct, useSession, useSoftZozuQuery } from '../../lib/session'
import { leavingSentence } from './github/githubWords'
import { ROLES } from './roles'

export function MembersTable() {
  const { members } = useSession()
  // The member whose removal is being confirmed, or undefined when no dialog is open. Held here
  // and not in the row, so there is one dialog at most and it is drawn outside the table markup.
  const [leaving, setLeaving] = useState<Member>()
  return (
    <>
      <table className="members-table" aria-label="Members">
        <thead>
          <tr>
            <th>Name</th>
            <th>Kind</th>
            <th>Role</th>
            <th>
              <span className="unseen">Actions</span>
            </th>
          </tr>
        </thead>
        <tbody>
          {members.map((member) => (
            <MemberRow key={member.memberId} member={member} onRemove={() => setLeaving(member)} />
          ))}
        </tbody>
      </table>
      {leaving && <RemoveDialog member={leaving} onClose={() => setLeaving(undefined)} />}
    </>
  )
}

/**
 * Draws one member. The role picker is closed to non-admins, and a picked role is saved without
 * confirmation.
 */
function MemberRow({ member, onRemove }: { member: Member; onRemove: () => void }) {
  const { me, members, isAdmin } = useSession()
  const setRole = useAct(api.members.setRole)
  const { memberId, name } = member
  // Blocks the Remove button on the person's own row, even for an admin. Their own role can still
  // be changed here.
  const isMe = memberId === me.memberId
  return (
    <tr>
      <td>
        <div className="members-name">
          <MemberFace member={member} members={members} size={24} />
          <span className="cut" title={name}>
            {name}
          </span>
          {isMe && <span className="hush"> (you)</span>}
        </div>
      </td>
      <td className="soft cut">{kindWords(member)}</td>
      <td>
        <Picker
          aria-label={`Role of ${name}`}
          value={member.role}
          options={ROLES}
          disabled={!isAdmin}
          onChange={(role) => setRole({ memberId, role })}
        />
      </td>
      <td>
        <Button variant="danger" small disabled={!isAdmin || isMe} onClick={onRemove}>
          Remove
        </Button>
      </td>
    </tr>
  )
}

/**
 * Asks before removing, and closes once the promise from remove resolves. The text says what else
 * stops: for a person, the agents they added; for an agent that part is left out.
 */
function RemoveDialog({ member, onClose }: { member: Member; onClose: () => void }) {
  const remove = useAct(api.members.remove, { success: 'Removed from the team' })
  // An empty list stands in while the accounts are loading or unavailable, so the dialog can open
  // at once and the removal doesn't wait for them.
  const accounts = useSoftZozuQuery(api.github.accounts, {})?.accounts ?? []
  const { memberId, name, kind } = member
  return (
    <ConfirmDialog
      title={`Remove ${name}?`}
      confirmLabel="Remove"
      danger
      onConfirm={() => remove({ memberId }).then(onClose)}
      onClose={onClose}
    >
      {name} loses access to this team{kind === 'person' && ', and agents they added stop'}.
      {leavingSentence(accounts, memberId)}
    </ConfirmDialog>
  )
}

/**
 * Every kind other than 'person' is worded as an agent. addedBy may be absent, and then the plain
 * 'Agent' is shown.
 */
function kindWords({ kind, addedBy }: Member): string {
  if (kind === 'person') return 'Person'
  return addedBy ? `Agent, added by ${addedBy.name}` : 'Agent'
}
