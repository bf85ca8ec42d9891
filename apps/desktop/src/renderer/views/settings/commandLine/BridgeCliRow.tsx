/*
 * Shows whether the `varlo` commands are on PATH and offers to put them there. The two exported
 * rows choose the commands, the sentence and the condition for the offer, and `PathRow` draws
 * them. A status that is undefined is still being checked, while null brings the button for
 * another check.
 */
import type { ReactNode } from 'react'
import { allCommands, type CommandStatus, canInstall } from '../../../../shared/commandsSpec'
import { Button } from '../../../components/Button'
import type { BridgeCli } from '../../../lib/app/bridgeCli'
import { Command } from '../pieces/Command'
import { StatusList, StatusRow, StatusWord } from '../pieces/StatusRow'
import { describeBridge, describeTools, isOff, manualOf, statusLabel } from './pathWords'

export function BridgeCliRow({ cli }: { cli: BridgeCli }) {
  const { status, isShown } = cli
  if (!isShown) return null
  return (
    <StatusList aria-label="varlo-bridge in a terminal" aria-busy={status === undefined}>
      <PathRow
        cli={cli}
        title={<code>varlo-bridge</code>}
        line={status && describeBridge(status)}
        commands={status ? [status] : []}
        isOffered={Boolean(status && canInstall(status))}
      />
    </StatusList>
  )
}

/**
 * The offer needs two things: a tool that is off, and some command, the bridge included, that can
 * be installed. The bridge alone being off isn't enough for this row.
 */
export function ToolsRow({ cli }: { cli: BridgeCli }) {
  const { status } = cli
  return (
    <PathRow
      cli={cli}
      title={
        <>
          <code>varlo</code> and <code>varlo-mcp</code>
        </>
      }
      line={status && describeTools(status)}
      commands={status?.tools ?? []}
      isOffered={Boolean(status && allCommands(status).some(canInstall) && status.tools.some(isOff))}
    />
  )
}

interface PathRowProps {
  cli: BridgeCli
  title: ReactNode
  line: ReactNode
  commands: CommandStatus[]
  isOffered: boolean
}

function PathRow({ cli: { status, error, busy, install, refresh }, title, line, commands, isOffered }: PathRowProps) {
  // The row has one status word for several commands, so the first one that is off speaks for
  // them. With the first in order and the second missing, the second is shown.
  const shown = commands.find(isOff) ?? commands[0]
  // Commands without a manual step add nothing, and the others get a line each. An empty result
  // hides the command box.
  const manual = commands.flatMap((command) => manualOf(command.install)).join('\n')
  const side = (
    <>
      {shown && <StatusWord mark={isOff(shown) ? undefined : 'good'}>{statusLabel(shown)}</StatusWord>}
      {isOffered && (
        <Button small onClick={install}>
          {busy ? 'Adding…' : shown?.state === 'missing' ? 'Add to PATH' : "Use this app's"}
        </Button>
      )}
      {status === null && (
        <Button small onClick={refresh}>
          Check again
        </Button>
      )}
    </>
  )
  // An error appears in one place at a time. Without a status there is no line, so the error takes
  // its place; with a status it goes below the line, as `status && error` then yields it.
  return (
    <StatusRow
      icon="terminal"
      title={title}
      line={line ?? error ?? 'Checking PATH…'}
      side={side}
      error={status && error}
    >
      {manual && <Command label="Command that links it" text={manual} />}
    </StatusRow>
  )
}
