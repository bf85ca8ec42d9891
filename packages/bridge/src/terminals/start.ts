import { randomUUID } from 'node:crypto'
import type { Received } from '@varlo/protocol'
import type { Bridge } from '../bridge'
import { LocalRequestError } from '../localErrors'
import { refusesStart, usesSlot } from '../machineRules'
import type { Environment, ShellChoice } from '../platform'
import { PROFILE_HARNESSES } from '../profiles/store'
import { launch, prepareProgram, type TerminalRequest } from './launch'

type Refusal = 'sharing_stopped' | 'owner_only' | 'profile_not_supported' | 'no_free_slot' | 'profile_expired'

export async function startTerminal(bridge: Bridge, message: Received<'start_terminal'>): Promise<void> {
  const request = { ...message, isPersonal: false, usesSlot: usesSlot(bridge.machine, message.startedBy) }
  const reason = await start(bridge, request).catch(() => 'start_failed')
  if (reason) await bridge.outbox.emit({ type: 'terminal_start_failed', terminalId: message.terminalId, reason })
}

/** Shares a terminal from this computer itself. Gives its local ref once the room has heard of it. */
export function shareTerminal(bridge: Bridge, asked: { command?: string; cwd?: string; access?: string }) {
  const terminalId = randomUUID()
  return bridge.commands.run(async () => {
    const { linkedBy = 'local', limits } = bridge.machine
    const startedBy = { memberId: linkedBy, name: 'Local' }
    const access = asked.access ?? limits.mostOpenAccess
    if (await start(bridge, { ...asked, terminalId, startedBy, access, isPersonal: true, usesSlot: false })) {
      throw new LocalRequestError(
        'Sharing has stopped. Restart the bridge, or resume sharing from the room if it was stopped there.',
      )
    }
    await bridge.outbox.sent()
    return terminalId
  })
}

function start(bridge: Bridge, request: TerminalRequest): Promise<Refusal | undefined> {
  const { sharing, terminals, profiles } = bridge
  return terminals.counted(async () => {
    if (!sharing.isOn) return 'sharing_stopped'
    // The room sent the same start twice.
    if (terminals.find(request.terminalId)) return undefined
    const refusal = refusalOf(bridge, request)
    if (refusal) return refusal
    await profiles.expireProfiles()
    return launchWhenIdle(bridge, request, await prepareProgram(bridge, request))
  })
}

async function launchWhenIdle(
  bridge: Bridge,
  request: TerminalRequest,
  program: ShellChoice,
): Promise<Refusal | undefined> {
  const { terminalHost } = bridge.options
  const attempt = (profileEnv?: Environment) => {
    if (terminalHost.isIdle === false) return 'busy' as const
    if (!bridge.sharing.isOn) return 'sharing_stopped' as const
    return void launch(bridge, request, program, profileEnv)
  }
  await terminalHost.whenIdle?.()
  const { profileId } = request
  const outcome = profileId === undefined ? attempt() : await bridge.profiles.whileUsable(profileId, attempt)
  return outcome === 'busy' ? launchWhenIdle(bridge, request, program) : outcome
}

function refusalOf({ machine, terminals }: Bridge, request: TerminalRequest): Refusal | undefined {
  if (!request.isPersonal && refusesStart(machine, request.startedBy, request.accountable)) return 'owner_only'
  if (request.profileId !== undefined && !PROFILE_HARNESSES.includes(request.harness ?? '')) {
    return 'profile_not_supported'
  }
  const slotsInUse = terminals.all().filter((terminal) => terminal.usesSlot).length
  return request.usesSlot && slotsInUse >= machine.limits.slots ? 'no_free_slot' : undefined
}
