import type { ComponentType } from 'react'
import type { Drawer, ViewRoute } from '../lib/navigation/routes'
import type { ShellDialog } from '../lib/navigation/shellDialogs'
import { onboarded } from '../lib/preferences/theme'
import { onDemand } from './onDemand'

// Everything that the shell can show. Each component is given the fields of its route, drawer or dialog.

type Screens<Kinds extends { name: string }, Extra = unknown> = {
  [Kind in Kinds as Kind['name']]: ComponentType<Omit<Kind, 'name'> & Extra>
}

export const Setup = onDemand(async () => (await import('./setup/Setup')).Setup)
const Inbox = onDemand(async () => (await import('./inbox/Inbox')).Inbox)
const PairScreen = onDemand(async () => (await import('./pairs/PairScreens')).PairScreen)
const ProjectView = onDemand(async () => (await import('./project/ProjectView')).ProjectView)
const TaskPanel = onDemand(async () => (await import('./task/TaskPanel')).TaskPanel)
const TerminalView = onDemand(async () => (await import('./terminal/TerminalView')).TerminalView)
const ThreadView = onDemand(async () => (await import('./thread/ThreadView')).ThreadView)

// Long enough for the first view to have drawn.
const START_MS = 2000

export const VIEWS: Screens<ViewRoute> = {
  inbox: Inbox,
  project: ProjectView,
  noProject: ProjectView,
  unfiled: onDemand(async () => (await import('./unfiled/Unfiled')).Unfiled),
  channel: onDemand(async () => (await import('./channel/ChannelScreen')).ChannelScreen),
  search: onDemand(async () => (await import('./search/SearchView')).SearchView),
  pairs: onDemand(async () => (await import('./pairs/PairScreens')).PairsScreen),
  pair: PairScreen,
  terminal: TerminalView,
  space: onDemand(async () => (await import('./space/SpaceView')).SpaceView),
  thread: ThreadView,
}

export const DRAWERS: Screens<Drawer, { onClose: () => void }> = {
  task: TaskPanel,
  run: onDemand(async () => (await import('./run/RunPanel')).RunPanel),
}

export const DIALOGS: Screens<ShellDialog, { onClose: () => void }> = {
  newTask: onDemand(async () => (await import('./newWork/NewWork')).NewTask),
  pickTask: onDemand(async () => (await import('./newWork/GiveTask')).PickTaskForAgent),
  giveTask: onDemand(async () => (await import('../components/work/StartRunDialog')).StartRunDialog),
  newProject: onDemand(async () => (await import('./newWork/NewWork')).NewProject),
  newDirectMessage: onDemand(async () => (await import('./newConversation/NewDirectMessage')).NewDirectMessage),
  pairStart: onDemand(async () => (await import('./pairs/PairScreens')).PairStartScreen),
  newChannel: onDemand(async () => (await import('./newConversation/NewChannel')).NewChannel),
}

/** Call it before a team is open: the set-up would else come up over a window that is already in use. */
export function fetchFirstScreens(): void {
  void Inbox.fetchScript()
  if (!onboarded()) void Setup.fetchScript()
}

/** Loads the screens of everyday work after the start, so that their first opening is as quick as the next. */
export function fetchWorkScreens(): () => void {
  const timer = setTimeout(async () => {
    for (const screen of [TaskPanel, ProjectView, TerminalView, ThreadView, PairScreen]) await screen.fetchScript()
  }, START_MS)
  return () => clearTimeout(timer)
}
