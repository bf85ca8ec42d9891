/*
 * Shows one proposed task, either with the controls to answer it or as a line that tells how it
 * was answered. A pending row can edit title and owner before accepting, and both answers go to
 * the backend as mutations. Where a project has to be chosen, accepting takes one more step
 * through a menu. The row keeps no answer of its own: it changes when the proposal's status does.
 */
import { api } from '@varlo/backend/api'
import { useState } from 'react'
import type { CallProposal, MemberId, Project } from '../../lib/room/records'
import { useActOnce, useSession, useSoftZozuQuery } from '../../lib/session'
import { Button } from '../Button'
import { MemberFace } from '../Faces'
import { Icon } from '../Icon'
import { Input } from '../Input'
import { Menu, MenuGroup, MenuItem, MenuSeparator } from '../Menu'
import { Picker } from '../Picker'
import './ProposalRow.css'

type ProjectId = Project['projectId']

interface ProposalRowProps {
  proposal: CallProposal
  /** Not where the channel has one, nor in a private place, whose tasks have none. */
  asksForProject: boolean
  onOpenTask: (taskId: NonNullable<CallProposal['taskId']>) => void
}

/** A task that a call's notes proposed. Nothing becomes a task by itself. */
export function ProposalRow(props: ProposalRowProps) {
  // These are two components, so a change of status while someone is editing drops the unsaved
  // edits with `Pending`.
  return props.proposal.status === 'pending' ? <Pending {...props} /> : <Answered {...props} />
}

function Answered({ proposal: { title, status, answeredBy, taskId }, onOpenTask }: ProposalRowProps) {
  // Any status other than accepted reads as "Dismissed" here, as pending ones never come this far.
  const isAccepted = status === 'accepted'
  return (
    <div className="proposal" data-answered>
      <Icon name={isAccepted ? 'check' : 'x'} size={16} className={isAccepted ? 'ok' : 'hush'} />
      <span className="grow cut soft">{title}</span>
      <span className="small hush">{`${isAccepted ? 'Accepted' : 'Dismissed'}${answeredBy ? ` by ${answeredBy.name}` : ''}`}</span>
      {taskId && (
        <Button small variant="quiet" icon="board" onClick={() => onOpenTask(taskId)}>
          Open task
        </Button>
      )}
    </div>
  )
}

function Pending({ proposal, asksForProject }: ProposalRowProps) {
  const { proposalId, title, description, owner } = proposal
  const { me, members } = useSession()
  // Undefined means that nobody is editing. Edit starts from the proposal's title and suggested
  // owner, or from the viewer where none was suggested, and Cancel throws the edits away. Accept
  // spreads them into its arguments, so without edits no title or owner is sent.
  const [edits, setEdits] = useState<{ title: string; ownerId: MemberId }>()
  const [accept] = useActOnce(api.calls.acceptProposal, { success: 'Task created' })
  const [dismiss] = useActOnce(api.calls.dismissProposal)
  // The owner list offers only people, not members of another kind.
  const people = members.filter(({ kind }) => kind === 'person')

  return (
    <article className="proposal" aria-label={title}>
      <Icon name="board" size={16} className="hush" />
      {edits ? (
        <div className="proposal-edit">
          <Input
            autoFocus
            aria-label="Task title"
            value={edits.title}
            onChange={({ target }) => setEdits({ ...edits, title: target.value })}
          />
          <Picker
            aria-label="Owner"
            value={edits.ownerId}
            options={people.map(({ memberId, name }) => ({ value: memberId, label: name }))}
            onChange={(ownerId) => setEdits({ ...edits, ownerId })}
          />
        </div>
      ) : (
        <div className="proposal-words">
          <b>{title}</b>
          {description && <p className="soft">{description}</p>}
        </div>
      )}
      <div className="proposal-end">
        {owner && !edits && (
          <span className="proposal-owner" title={`Suggested owner: ${owner.name}`}>
            <MemberFace member={owner} size={18} />
            {owner.name}
          </span>
        )}
        <Button
          variant="quiet"
          onClick={() => setEdits(edits ? undefined : { title, ownerId: owner?.memberId ?? me.memberId })}
        >
          {edits ? 'Cancel' : 'Edit'}
        </Button>
        <Button variant="quiet" onClick={() => dismiss({ proposalId })}>
          Dismiss
        </Button>
        <Accept
          asksForProject={asksForProject}
          disabled={edits?.title.trim() === ''}
          onAccept={(projectId) => accept({ proposalId, projectId, ...edits })}
        />
      </div>
    </article>
  )
}

interface AcceptProps {
  asksForProject: boolean
  /**
   * True only while an edited title is blank or just spaces. Without edits the title is undefined,
   * which is not equal to the empty string.
   */
  disabled: boolean
  /**
   * An id names the chosen project, null says "No project" outright, and undefined means that the
   * question was never asked.
   */
  onAccept: (projectId?: ProjectId | null) => unknown
}

function Accept({ asksForProject, disabled, onAccept }: AcceptProps) {
  // Skips the query where no project is asked for. Until a list comes it counts as empty, and the
  // menu still offers "No project".
  const projects = useSoftZozuQuery(api.projects.list, asksForProject ? {} : 'skip') ?? []
  // One button with two jobs: it accepts at once, or has no click of its own and serves as the
  // menu's trigger.
  const button = (
    <Button disabled={disabled} forGood={!asksForProject} onClick={asksForProject ? undefined : () => onAccept()}>
      Accept
    </Button>
  )
  if (!asksForProject) return button
  return (
    <Menu trigger={button} align="end">
      <MenuGroup label="Choose a project">
        {projects.map(({ projectId, name }) => (
          <MenuItem key={projectId} icon="folder" onClick={() => onAccept(projectId)}>
            {name}
          </MenuItem>
        ))}
        {projects.length > 0 && <MenuSeparator />}
        <MenuItem icon="board" onClick={() => onAccept(null)}>
          No project
        </MenuItem>
      </MenuGroup>
    </Menu>
  )
}
