import { api } from '@varlo/backend/api'
import { Empty } from '../../components/Empty'
import { LeftWords } from '../../components/LeftWords'
import { fieldOf } from '../../lib/react/store'
import type { FileId, ProjectFile } from '../../lib/room/records'
import { useSession, useSoftZozuQuery } from '../../lib/session'
import { unsentComment, unsentReply, useUnsentReplies } from './comments/unsentComments'

/** Stands where a teammate has deleted the file that was open: another one in its place would take the next words. */
export function DeletedFile({ file: { fileId, name } }: { file: Pick<ProjectFile, 'fileId' | 'name'> }) {
  const deleter = useDeleter(fileId)
  return (
    <div className="files-deleted">
      <Empty>
        <span role="status">{deleter && `${deleter} deleted ${name}.`}</span>
      </Empty>
      <LeftComments fileId={fileId} />
    </div>
  )
}

/** What stood in the comment boxes of a file that has gone. */
export function LeftComments({ fileId }: { fileId: FileId }) {
  const { memberId } = useSession().me
  const replies = useUnsentReplies(memberId, fileId)
  return (
    <div className="files-left">
      <LeftWords unsent={fieldOf(unsentComment(memberId, fileId), 'text')}>You were writing a comment.</LeftWords>
      {replies.map((thread) => (
        <LeftWords key={thread.commentId} unsent={fieldOf(unsentReply(memberId, fileId, thread), 'text')}>
          You were replying to {thread.author.name}.
        </LeftWords>
      ))}
    </div>
  )
}

/** Nothing until the room has said who it was. */
export function useDeleter(fileId: FileId): string | undefined {
  const entries = useSoftZozuQuery(api.activity.list, { target: fileId, limit: 1 }, [])
  return entries && (entries[0]?.actor.name ?? 'Someone')
}
