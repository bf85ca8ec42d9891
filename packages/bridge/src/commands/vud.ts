import { fieldsOf, recordsOf } from '@varlo/protocol/foreignValues'
import { commandLine } from '../platform'
import { bridgeCommand } from '../platform/bridgeCommand'
import { listSessions, openTab, ownSessionAmong, type VudCall, vudExecutable, vudJson } from '../vud/vudCli'
import { askBridge, bridgeSocketPath } from './runningBridge'
import { atSeparator, flag, takeOption } from './words'

export async function vudOpen(words: string[]): Promise<void> {
  const executable = vudExecutable()
  if (!executable) throw new Error("Vud's CLI isn't on this machine (looked for vud on PATH and in ~/.local/bin).")
  const call: VudCall = (args) => vudJson(executable, args, process.env)
  const { own, command } = atSeparator(words)
  const program = [...bridgeCommand(), 'vud-host', '--socket', bridgeSocketPath()]
  if (command.length > 0) program.push('--command', commandLine(command))
  const { block } = await openTab(call, {
    session: flag(own, '--session') || process.env.VUD_SESSION || ownSessionAmong(await listSessions(call)),
    title: flag(own, '--title') ?? command[0] ?? 'Shell',
    folder: flag(own, '--cwd') ?? process.cwd(),
    program,
    takesFocus: true,
  })
  console.log(
    `Opened Vud tab ${block}. Share it in Varlo Roda (Settings, Machines) or with varlo-bridge share-vud ${block || 'TAB'}.`,
  )
}

export async function vudTabs(): Promise<void> {
  const tabs = recordsOf(fieldsOf(await askBridge({ type: 'vud-tabs' })).tabs)
  if (tabs.length === 0) console.log('No shareable Vud tabs. Open one with varlo-bridge vud-open -- COMMAND.')
  for (const { tabRef, session, title, command, terminalRef } of tabs) {
    // The title and the prompt of a run come from teammates, and must not steer this terminal.
    const line = `${tabRef}  ${session} / ${title}  ${command}`.replace(/\p{Cc}/gu, ' ')
    console.log(terminalRef ? `${line}  (shared)` : line)
  }
}

export async function shareVud(words: string[]): Promise<void> {
  const rest = [...words]
  const access = takeOption(rest, '--access')
  const target = rest.find((word) => !word.startsWith('--'))
  if (!target) throw new Error('Usage: varlo-bridge share-vud <tab> [--access watch|suggest|drive|open]')
  console.log(`Sharing Vud tab ${fieldsOf(await askBridge({ type: 'share-vud', target, access })).localRef}`)
}

export async function unshareVud([target]: string[]): Promise<void> {
  if (!target) throw new Error('Usage: varlo-bridge unshare-vud <tab>')
  await askBridge({ type: 'unshare-vud', target })
  console.log('Stopped sharing that Vud tab. It keeps running in Vud.')
}
