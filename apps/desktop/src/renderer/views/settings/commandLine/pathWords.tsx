/*
 * Puts the PATH status of the bridge and its tools into words: what is there now, what a click
 * would do, and what to do by hand. The describe functions go from the good cases to the bad ones
 * and join a sentence about the present state with one about the remedy. The small helpers return
 * pieces with their own spacing and full stops, so they can be set side by side without further
 * punctuation.
 */
import { Fragment, type ReactNode } from 'react'
import {
  allCommands,
  type BridgeCliStatus,
  type CommandStatus,
  type InstallPlan,
  type NamedCommandStatus,
} from '../../../../shared/commandsSpec'
import { Cmd } from '../../../components/Cmd'
import { Path } from '../pieces/Command'

const STATE_WORDS = { ours: 'On PATH', missing: 'Not on PATH', stale: 'Another copy', other: 'Something else' }
const READY_ON_WINDOWS = 'Ready in new terminals. Reopen existing terminals.'
/**
 * Begins with a comma because it continues a sentence that ends in a path or in command names.
 */
const DEPENDS = ', but your PATH checks a folder relative to the terminal first, so what runs depends on where you are.'

/**
 * Being our own copy isn't enough: with a relative folder first on PATH, another program may run
 * depending on the current folder.
 */
export function isOff({ state, relativeFirst }: CommandStatus): boolean {
  return state !== 'ours' || relativeFirst === true
}

export function statusLabel({ state, relativeFirst }: CommandStatus): string {
  return state === 'ours' && relativeFirst ? 'Depends on the folder' : STATE_WORDS[state]
}

/**
 * The order matters: the relative-folder case is also "ours" and would otherwise be reported as
 * simply linked.
 */
export function describeBridge(status: BridgeCliStatus): ReactNode {
  const { state, found, install, platform, relativeFirst } = status
  if (state === 'ours' && relativeFirst)
    return (
      <>
        Found at <Path>{found}</Path>
        {DEPENDS} Commands here use the full path.
      </>
    )
  if (state === 'ours')
    return platform === 'win32' ? (
      READY_ON_WINDOWS
    ) : (
      <>
        Linked at <Path>{found}</Path>.
      </>
    )
  const there = bridgeThere(status)
  // Without a link plan a click can't link anything, so the present state is followed by advice.
  if (install?.kind !== 'link') {
    return (
      <>
        {there}
        {advice(status, platform, 'Use the .deb package or install via npm.')}
      </>
    )
  }
  const at = <Path>{install.at}</Path>
  // The tools that would be linked along with the bridge. They are named in the last sentence
  // below, and not when an existing bridge is being replaced.
  const others = toLink(status.tools)
  if (install.replaces !== undefined)
    return (
      <>
        {there}Points {at} at this app's bridge instead{ending([status])}
      </>
    )
  return (
    <>
      {there}Links {at} to this app's bridge{others.length > 0 && <> (and {names(others)})</>}
      {ending([status])}
    </>
  )
}

/**
 * The first tool that is off sets the wording for the whole row, and the list of names covers the
 * others.
 */
export function describeTools(status: BridgeCliStatus): ReactNode {
  const { platform, tools } = status
  const off = tools.filter(isOff)
  const [first] = off
  if (!first) return platform === 'win32' ? READY_ON_WINDOWS : <>Linked in {folderOf(tools[0]?.found)}.</>
  // A tool can be both off and ours only through the relative folder, so there is nothing to link
  // here.
  if (first.state === 'ours')
    return (
      <>
        Found {names(off)}
        {DEPENDS}
      </>
    )
  const { install } = first
  if (install?.kind !== 'link') {
    // For an AppImage the advice stands alone, without the sentence on what is there now.
    const isAppImage = install?.kind === 'none' && install.why === 'appimage'
    return (
      <>
        {!isAppImage && toolThere(first)}
        {advice(first, platform, 'Install the .deb package instead.')}
      </>
    )
  }
  // Starts from all commands, so the bridge is named too when it needs a link. The administrator
  // note appears if any one of these links needs it.
  const links = toLink(allCommands(status))
  const verb = install.replaces === undefined ? 'Links' : 'Replaces'
  return (
    <>
      {toolThere(first)}
      {verb} {names(links)} in {folderOf(install.at)} with links to this app's own{ending(links)}
    </>
  )
}

/**
 * Returns a list of none or one, which lets the caller flatten several commands without checking
 * for gaps.
 */
export function manualOf(install: InstallPlan | undefined): string[] {
  return install?.kind === 'none' && install.manual ? [install.manual] : []
}

/**
 * Whether the command runs separates a working copy from a dead link. The sentences end in an
 * explicit blank because the caller sets the next one right behind. A missing command yields
 * false, which React renders as nothing.
 */
function bridgeThere({ state, runs, found, target }: CommandStatus): ReactNode {
  if (state === 'stale' && runs)
    return (
      <>
        Points to another copy: <Path>{target ?? found}</Path>.{' '}
      </>
    )
  if (state === 'stale')
    return (
      <>
        <Path>{found}</Path> points to a removed copy: <Path>{target}</Path>.{' '}
      </>
    )
  if (state === 'other' && runs)
    return (
      <>
        Points to another install: <Path>{target ?? found}</Path>.{' '}
      </>
    )
  return state === 'other' && deadThing(found, target)
}

/**
 * Takes the same decisions as `bridgeThere`, but names the command, since the row covers more than
 * one.
 */
function toolThere({ name, state, runs, found, target }: NamedCommandStatus): ReactNode {
  if (state === 'stale' && runs)
    return (
      <>
        <Cmd>{name}</Cmd> points to another copy: <Path>{target ?? found}</Path>.{' '}
      </>
    )
  if (state === 'stale')
    return (
      <>
        <Path>{found}</Path> points to a removed copy.{' '}
      </>
    )
  if (state === 'other' && runs)
    return (
      <>
        <Cmd>{name}</Cmd> points to another program: <Path>{target ?? found}</Path>.{' '}
      </>
    )
  return state === 'other' && deadThing(found, target)
}

/**
 * With a target it is a link that leads nowhere useful; without one, the file itself can't be
 * executed.
 */
function deadThing(found: string | undefined, target: string | undefined): ReactNode {
  if (!target)
    return (
      <>
        Non-executable file at <Path>{found}</Path>.{' '}
      </>
    )
  return (
    <>
      <Path>{found}</Path> points to <Path>{target}</Path>.{' '}
    </>
  )
}

/**
 * Gives undefined for a link plan or no plan at all, which leaves the caller's first sentence on
 * its own. For the rest, the reason picks the text, and the caller supplies the AppImage
 * alternative because it differs between bridge and tools.
 */
function advice({ install, state }: CommandStatus, platform: string, insteadOfAppImage: string): string | undefined {
  if (install?.kind === 'user-path') return "Puts the app's bin folder first in your PATH. Then open a new terminal."
  if (install?.kind !== 'none') return undefined
  return {
    appimage: `AppImage paths change on each launch. ${insteadOfAppImage}`,
    package: state === 'missing' ? 'To link in /usr/local/bin, run:' : 'Remove the existing install, then run:',
    shadowed:
      platform === 'win32'
        ? 'A system PATH entry takes priority (requires administrator).'
        : 'Another install comes earlier on PATH than /usr/local/bin.',
    occupied: 'Remove the existing file, then click Add to PATH.',
    'folder-not-on-path': 'Add /usr/local/bin to your PATH first.',
  }[install.why]
}

/**
 * Commands that are ours but depend on the folder are left out: they are off, yet another link
 * wouldn't help.
 */
function toLink(commands: NamedCommandStatus[]): NamedCommandStatus[] {
  return commands.filter(({ state, install }) => state !== 'ours' && install?.kind === 'link')
}

/**
 * Brings the full stop along, so callers must not add one.
 */
function ending(commands: CommandStatus[]): string {
  const needsAdmin = commands.some(({ install }) => install?.kind === 'link' && install.admin)
  return needsAdmin ? ' (requires administrator password).' : '.'
}

/**
 * Two names read "a and b", three read "a, b and c", and a single one has no separator.
 */
function names(commands: NamedCommandStatus[]): ReactNode {
  return commands.map(({ name }, index) => (
    <Fragment key={name}>
      {index > 0 && (index === commands.length - 1 ? ' and ' : ', ')}
      <Cmd>{name}</Cmd>
    </Fragment>
  ))
}

/**
 * Cuts the last separator and what follows, for both kinds of slash: /usr/local/bin/varlo becomes
 * /usr/local/bin. An undefined path counts as an empty one.
 */
function folderOf(path = ''): ReactNode {
  return <Path>{path.replace(/[/\\][^/\\]*$/, '')}</Path>
}
