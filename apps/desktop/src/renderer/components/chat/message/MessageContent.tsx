import { api } from '@varlo/backend/api'
import { decodeMentions } from '../../../lib/chat'
import { speakerOf } from '../../../lib/chat/authorship'
import type { Message, WholeRun } from '../../../lib/room/records'
import { useAct, useSoftZozuQuery } from '../../../lib/session'
import { AgentResults } from '../agents/AgentResults'
import { AgentRunLine } from '../agents/AgentRunLine'
import { ThreadProposal } from '../agents/ThreadProposal'
import { Attachments } from '../attachments/Attachments'
import { LinkPreviews } from '../attachments/LinkPreviews'
import { Deliveries } from '../Deliveries'
import { InlineEditor } from '../InlineEditor'
import { ReactionChips } from '../ReactionChips'
import { useMentionableRuns } from '../useMentionableRuns'
import { RunMention, TaskMention } from '../WorkChips'
import { Bubble } from './Bubble'
import { lookUpIn, type RowProps } from './row'
import { useToggleReaction } from './useToggleReaction'

/** The body and all that hangs under it. What a message lacks isn't mounted, so that a plain one stays cheap. */
export function MessageContent({
  run,
  onAddReaction,
  ...row
}: RowProps & { run?: WholeRun; onAddReaction: () => void }) {
  const { message, names, editedAmong, runLatest, onOpenThread } = row
  const { messageId, author, body, a2a, deliveries } = message
  return (
    <>
      {editedAmong ? (
        <Editor {...row} {...editedAmong} />
      ) : (
        <Bubble message={message} names={names} me={row.reader.memberId} />
      )}
      {message.attachments.length > 0 && <MessageAttachments message={message} />}
      {message.previews.length > 0 && <Previews {...row} />}
      {message.reactions.length > 0 && <Reactions {...row} onAdd={editedAmong ? undefined : onAddReaction} />}
      {a2a?.proposal && (
        <ThreadProposal messageId={messageId} agent={author.name} proposal={a2a.proposal} onOpenThread={onOpenThread} />
      )}
      {deliveries && <Deliveries deliveries={deliveries} />}
      <NamedWork message={message} />
      {runLatest && run && (
        <AgentRunLine run={run} agent={author.name} question={decodeMentions(body, lookUpIn(names))} />
      )}
      {runLatest && run?.a2a && <AgentResults artifacts={run.a2a.artifacts} />}
    </>
  )
}

function Editor({
  message,
  reader,
  members,
  everyone,
  onEditingChange,
  onEdited,
}: RowProps & NonNullable<RowProps['editedAmong']>) {
  const edit = useAct(api.messages.edit)
  const { runs } = useMentionableRuns(message.channelId, true)
  return (
    <InlineEditor
      messageId={message.messageId}
      body={message.body}
      format={message.format}
      members={[...members, ...runs]}
      addressedRuns={message.addressedRuns}
      me={reader.memberId}
      everyone={everyone}
      onSave={async (body) => (await edit({ messageId: message.messageId, body })) !== undefined}
      onSaving={onEdited}
      onCancel={() => onEditingChange?.(false)}
    />
  )
}

function MessageAttachments({ message }: { message: Message }) {
  const askForLink = useAct(api.messages.attachmentLink)
  const save = useAct(api.files.saveAttachment, { success: 'Saved to project files.' })
  const maySave = message.attachments.some(({ kind }) => kind !== 'file')
  const projects = useSoftZozuQuery(api.projects.list, maySave ? {} : 'skip')
  return (
    <Attachments
      attachments={message.attachments}
      projects={projects}
      onSave={(attachmentIndex, projectId) => save({ messageId: message.messageId, attachmentIndex, projectId })}
      from={{ name: speakerOf(message), at: message.postedAt }}
      link={(attachmentIndex, download) => askForLink({ messageId: message.messageId, attachmentIndex, download })}
    />
  )
}

function Previews({ message: { messageId, author, previews }, reader }: RowProps) {
  const hide = useAct(api.messages.hidePreview)
  return (
    <LinkPreviews
      previews={previews}
      onHide={author.memberId === reader.memberId ? () => hide({ messageId }) : undefined}
    />
  )
}

function Reactions({ message, inPins, onAdd }: RowProps & { onAdd?: () => void }) {
  const toggle = useToggleReaction(message)
  return <ReactionChips reactions={message.reactions} onToggle={toggle} onAdd={onAdd} readOnly={inPins} />
}

/** The run of an exchange with an agent has its own line, and no chip. */
function NamedWork({ message: { mentionedTasks, mentionedRuns, a2a, a2aRuns } }: { message: Message }) {
  const runIds = mentionedRuns.filter((runId) => runId !== a2a?.runId && !a2aRuns?.includes(runId))
  if (mentionedTasks.length + runIds.length === 0) return null
  return (
    <div className="message-chips">
      {mentionedTasks.map((taskId) => (
        <TaskMention key={taskId} taskId={taskId} />
      ))}
      {runIds.map((runId) => (
        <RunMention key={runId} runId={runId} />
      ))}
    </div>
  )
}
