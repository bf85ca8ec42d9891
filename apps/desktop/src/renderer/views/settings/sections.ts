/*
 * Ties each settings section to its words, icon and group, and to the page that it opens. The
 * scripts of the pages are imported on demand, so that none has to load with this module, and
 * `fetchPages` can bring them all in ahead of use. Both tables are keyed by `SettingsSection`, so
 * a new section has to be added to each before the code compiles.
 */
import type { IconName } from '../../components/Icon'
import type { SettingsSection } from '../../lib/navigation/routes'
import type { Preferences } from '../../lib/preferences/theme'
import { type OnDemand, onDemand } from '../onDemand'

/**
 * `group` is a plain string that the type checker doesn't compare: a misspelt one would silently
 * make a group of its own. The order here differs in places from that of `PAGES`, so look entries
 * up by key, not by position.
 */
export const SECTIONS: Record<SettingsSection, { label: string; icon: IconName; group: string }> = {
  machines: { label: 'Machines', icon: 'machine', group: 'Machines' },
  profiles: { label: 'Profiles', icon: 'lock', group: 'Machines' },
  setup: { label: 'Setup', icon: 'check', group: 'Machines' },
  agents: { label: 'Agents', icon: 'terminal', group: 'Team' },
  members: { label: 'Members', icon: 'user', group: 'Team' },
  github: { label: 'GitHub', icon: 'repo', group: 'Team' },
  browsers: { label: 'Shared browsers', icon: 'browser', group: 'Team' },
  chat: { label: 'Chat', icon: 'comment', group: 'You' },
  calls: { label: 'Calls', icon: 'volume', group: 'You' },
  appearance: { label: 'Appearance', icon: 'sun', group: 'You' },
  notifications: { label: 'Notifications', icon: 'bell', group: 'You' },
  privacy: { label: 'Privacy', icon: 'eye', group: 'You' },
  commandLine: { label: 'Command line', icon: 'terminal', group: 'You' },
  updates: { label: 'Updates', icon: 'download', group: 'App' },
  diagnostics: { label: 'Diagnostics', icon: 'file', group: 'App' },
  activity: { label: 'Activity', icon: 'clock', group: 'App' },
}

/** Each is a `SettingsPage`. */
export const PAGES: Record<SettingsSection, OnDemand<{ prefs: Preferences }>> = {
  machines: onDemand(async () => (await import('./machines/Machines')).Machines),
  profiles: onDemand(async () => (await import('./profiles/Profiles')).Profiles),
  setup: onDemand(async () => (await import('./SetupSettings')).SetupSettings),
  agents: onDemand(async () => (await import('./agents/Agents')).Agents),
  members: onDemand(async () => (await import('./Members')).Members),
  github: onDemand(async () => (await import('./github/GitHub')).GitHub),
  calls: onDemand(async () => (await import('./Calls')).Calls),
  browsers: onDemand(async () => (await import('./Browsers')).Browsers),
  chat: onDemand(async () => (await import('./Chat')).Chat),
  appearance: onDemand(async () => (await import('./Appearance')).Appearance),
  notifications: onDemand(async () => (await import('./notifications/Notifications')).Notifications),
  privacy: onDemand(async () => (await import('./Privacy')).Privacy),
  commandLine: onDemand(async () => (await import('./commandLine/CommandLine')).CommandLine),
  diagnostics: onDemand(async () => (await import('./diagnostics/Diagnostics')).Diagnostics),
  updates: onDemand(async () => (await import('./Updates')).Updates),
  activity: onDemand(async () => (await import('./Activity')).Activity),
}

/** Once Settings is open, so that the first opening of each page is as quick as the next. */
export async function fetchPages(): Promise<void> {
  // One at a time, in the order `PAGES` is written, so the scripts don't compete with each other
  // for loading. The first failure ends the loop and rejects the promise, leaving the later pages
  // to load when they are opened.
  for (const page of Object.values(PAGES)) await page.fetchScript()
}

/** What belongs to the person, and is there without a team. */
export const ACCOUNT_SECTIONS: SettingsSection[] = ['commandLine', 'appearance']
