import type { Channel, Project } from '../../lib/room/records'

type Heard = Pick<Channel, 'closed' | 'mentions' | 'unread' | 'notify'>

/** Direct messages, then the channels of no project, then the projects'; within each the room's order. */
export function inSidebarOrder<Row extends Pick<Channel, 'channelId' | 'kind' | 'projectId'>>(
  channels: Row[],
  projects: Pick<Project, 'channelId'>[],
): Row[] {
  const ofProjects = new Set(projects.map((project) => project.channelId))
  const rank = ({ channelId, kind, projectId }: Row) => {
    if (kind === 'direct') return 0
    return projectId || ofProjects.has(channelId) ? 2 : 1
  }
  return channels.toSorted((one, other) => rank(one) - rank(other))
}

export function showsConversation(conversation: Heard, isOpen: boolean, showsAll: boolean): boolean {
  if (isOpen) return true
  if (conversation.closed) return false
  return showsAll || conversation.mentions > 0 || unreadHeard(conversation) > 0
}

/** A muted conversation has nothing unread, though its mentions still count. */
export function unreadHeard({ unread, notify }: Heard): number {
  return notify === 'none' ? 0 : unread
}
