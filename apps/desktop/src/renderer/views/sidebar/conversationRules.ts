import type { ChannelId, Conversation, Project, Reading } from '../../lib/room/records'

type Heard = Pick<Reading, 'closed' | 'mentions' | 'unread' | 'notify'>

/**
 * Direct messages with the latest first, then the channels of no project, then the projects'; within each the room's
 * order.
 */
export function inSidebarOrder<Row extends Pick<Conversation, 'channelId' | 'kind' | 'projectId'>>(
  channels: Row[],
  projects: Pick<Project, 'channelId'>[],
  readings?: ReadonlyMap<ChannelId, Pick<Reading, 'lastAt'>>,
): Row[] {
  const ofProjects = new Set(projects.map((project) => project.channelId))
  const rank = ({ channelId, kind, projectId }: Row) => {
    if (kind === 'direct') return 0
    return projectId || ofProjects.has(channelId) ? 2 : 1
  }
  const usedAt = ({ channelId, kind }: Row) => (kind === 'direct' && readings?.get(channelId)?.lastAt) || 0
  return channels.toSorted((one, other) => rank(one) - rank(other) || usedAt(other) - usedAt(one))
}

/** While nothing is known of how far the person has read, only the open one shows. */
export function showsConversation(heard: Heard | undefined, isOpen: boolean, showsAll: boolean): boolean {
  if (isOpen) return true
  if (!heard || heard.closed) return false
  return showsAll || heard.mentions > 0 || unreadHeard(heard) > 0
}

/** A muted conversation has nothing unread, though its mentions still count. */
export function unreadHeard(heard: Pick<Heard, 'unread' | 'notify'> | undefined): number {
  return !heard || heard.notify === 'none' ? 0 : heard.unread
}
