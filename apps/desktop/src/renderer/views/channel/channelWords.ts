import type { IconName } from '../../components/Icon'
import { nameList } from '../../lib/chat/nameList'
import type { Channel, MemberId, UnreadThread } from '../../lib/room/records'

type Named = Pick<Channel, 'kind' | 'name'>
type DirectRun = NonNullable<Channel['runs']>[number]

export function channelTitle(channel: Named | undefined): string {
  if (!channel) return 'Channel'
  return channel.kind === 'channel' ? `#${channel.name}` : channel.name
}

export function channelIcon({ kind }: Named): IconName | undefined {
  if (kind === 'direct') return undefined
  return kind === 'private' ? 'lock' : 'hash'
}

export function runWarnings(channel: Pick<Channel, 'runs'> | undefined): string[] {
  return channel?.runs?.flatMap(({ warning }) => warning ?? []) ?? []
}

/** What becomes of attached files with those of a direct message's runs that don't simply take them. */
export function filesNote(runs: Pick<DirectRun, 'label' | 'files'>[]): string {
  const sentence = (files: DirectRun['files'], verb: string, rest: string) => {
    const labels = runs.filter((run) => run.files === files).map(({ label }) => label)
    return labels.length === 0 ? [] : [`${nameList(labels)} ${verb}${labels.length === 1 ? 's' : ''} ${rest}`]
  }
  return [
    ...sentence('saved', 'get', 'file copies in .varlo-zozu/files (paths included in the message).'),
    ...sentence('stay', 'see', 'only that files are attached: the files stay in the room.'),
  ].join(' ')
}

export function waitingThreadsText(
  { newReplies, moreNew, message: { author } }: UnreadThread,
  count: number,
  isComplete: boolean,
  me: MemberId,
): string {
  if (count > 1) return `New replies in ${count}${isComplete ? '' : '+'} threads`
  const replies = `${newReplies}${moreNew ? '+' : ''}`
  const thread = author.memberId === me ? 'your thread' : `a thread from ${author.name}`
  return `${replies} new ${replies === '1' ? 'reply' : 'replies'} in ${thread}`
}
