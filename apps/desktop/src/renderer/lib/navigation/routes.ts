import type { api } from '@varlo/backend/api'
import type { Id } from '@varlo/backend/dataModel'
import type { TeamArgs } from '../session'

export const SETTINGS_SECTIONS = [
  'machines',
  'profiles',
  'setup',
  'agents',
  'members',
  'github',
  'browsers',
  'chat',
  'calls',
  'appearance',
  'notifications',
  'privacy',
  'commandLine',
  'updates',
  'diagnostics',
  'activity',
] as const
export type SettingsSection = (typeof SETTINGS_SECTIONS)[number]

export type SearchSpec = Omit<TeamArgs<typeof api.messages.search>, 'cursor'>

/** What the main area can show. */
export type ViewRoute =
  | { name: 'inbox' }
  | { name: 'unfiled' }
  // `opening` is counted by the shell, so that going to the file that was named before opens it again.
  | { name: 'project'; projectId: Id<'projects'>; fileId?: Id<'files'>; opening?: number }
  | { name: 'noProject' }
  // `browserVisit` opens the shared browser, once for each value.
  | {
      name: 'channel'
      channelId: Id<'channels'>
      messageId?: Id<'messages'>
      search?: SearchSpec
      browserVisit?: string
    }
  | { name: 'search'; query: string }
  | { name: 'pairs' }
  | { name: 'pair'; pairId: Id<'pairs'>; code?: boolean }
  | { name: 'terminal'; terminalId: Id<'terminals'> }
  | { name: 'space'; spaceId: Id<'spaces'> }
  | { name: 'thread'; runId: Id<'runs'> }

/** Settings lies over the view that was shown last. */
export type Route = ViewRoute | { name: 'settings'; section: SettingsSection }

export type Drawer = { name: 'task'; taskId: Id<'tasks'> } | { name: 'run'; runId: Id<'runs'> }

export const INBOX_ROUTE = { name: 'inbox' } as const satisfies Route
export const SETTINGS_ROUTE = { name: 'settings', section: 'machines' } as const satisfies Route

/** Equal for routes to the same place: a channel is one place, at whichever message, a project at any file. */
export function routeKey(route: Route): string {
  if (route.name === 'pair') return `pair:${route.pairId}`
  if (route.name === 'project') return `project:${route.projectId}`
  return route.name === 'channel' ? `channel:${route.channelId}` : JSON.stringify(route, Object.keys(route).sort())
}

export function sameRoute(one: Route, other: Route): boolean {
  return routeKey(one) === routeKey(other)
}
