import { type Received, type ReceivedMessage, readZozuMessage } from '@varlo/protocol'
import type { Bridge } from './bridge'
import type { Outgoing } from './outbox'
import { stopSharing, unlink } from './sharing'
import { controlTerminal } from './terminals/control'
import { startTerminal } from './terminals/start'

/**
 * Handles one room message. A refusal goes back as a message and counts as handled; a failure that escapes from here
 * stops the link, and the same message comes first at the next start.
 */
export async function receive(bridge: Bridge, value: unknown): Promise<void> {
  const message = readZozuMessage(value)
  if (!message) return
  const refusal = refusalOfAbsentPart(message, bridge.sharing.isOn)
  if (refusal) return bridge.outbox.emit(refusal)

  switch (message.type) {
    case 'zozu_features':
      return bridge.outbox.learnAnnounced(message.features)
    case 'unlink':
      return unlink(bridge)
    case 'stop_sharing':
      return stopSharing(bridge, 'zozu')
    case 'resume_sharing':
      return bridge.sharing.resume()
    case 'create_profile':
      return createProfile(bridge, message)
    case 'delete_profile':
      return bridge.profiles.deleteProfile(message.profileId)
    case 'start_terminal':
      return startTerminal(bridge, message)
    default:
      if (bridge.sharing.isOn) return receiveWhileSharing(bridge, message)
  }
}

async function receiveWhileSharing(bridge: Bridge, message: ReceivedMessage): Promise<void> {
  switch (message.type) {
    case 'terminal_linked':
      return bridge.terminals.link(message.localRef, message.terminalId)
    case 'run_messages_waiting':
      return bridge.inboxes.runMessagesWaiting(message.source)
    case 'input':
    case 'resize_terminal':
    case 'driver_changed':
    case 'change_access':
    case 'stop_terminal':
      return controlTerminal(bridge, message.terminalId, message)
    case 'answer_prompt':
      if (message.source.kind === 'terminal') return controlTerminal(bridge, message.source.terminalId, message)
  }
}

/** This bridge has no Spaces, Vud tabs or agent threads. It says so to a start, and so no other message can follow. */
function refusalOfAbsentPart(message: ReceivedMessage, isSharing: boolean): Outgoing | undefined {
  if (message.type === 'share_space') {
    return { type: 'space_share_failed', spaceId: message.spaceId, reason: 'spaces_unavailable' }
  }
  if (message.type === 'share_vud_tab' || (message.type === 'start_terminal' && message.inVud)) {
    const reason = isSharing ? 'vud_unavailable' : 'sharing_stopped'
    return { type: 'terminal_start_failed', terminalId: message.terminalId, reason }
  }
  if (message.type !== 'start_thread') return undefined
  const why = isSharing
    ? { reason: 't3_unavailable', detail: "T3 Code isn't available on this machine." }
    : { reason: 'sharing_stopped' }
  return { type: 'thread_start_failed', runId: message.runId, ...why }
}

async function createProfile(bridge: Bridge, { profileId, expiresAt: asked }: Received<'create_profile'>) {
  if (!Number.isFinite(asked)) throw new Error('Invalid profile expiry')
  const latest = Date.now() + bridge.machine.limits.longestProfileMs
  const expiresAt = await bridge.profiles.create(profileId, Math.min(asked, latest))
  await bridge.outbox.emit({ type: 'profile_created', profileId, expiresAt })
  await bridge.profiles.expireProfiles()
}
