import type { IconName } from '../../components/Icon'
import { counted } from '../../lib/words/format'

const FAILED: Record<string, string> = {
  run_ended: 'Not delivered: terminal ended.',
  driver_changed: "Not delivered: whoever is in control now can't see where this was posted.",
  not_heard: 'Not delivered: whoever is in control now lets only them and their agents message it.',
  deleted: 'Not delivered: message was deleted.',
  unsure: 'May not have been delivered: its session took it twice without confirming.',
}

export function hearingLine(hearing: string, machineName = 'its machine'): { icon: IconName; text: string } {
  switch (hearing) {
    case 'mid_task':
      return { icon: 'live', text: 'Messages reach it after its next step.' }
    case 'between_turns':
      return { icon: 'clock', text: 'Messages reach it when its turn ends.' }
    case 'none':
      return { icon: 'terminal', text: "Doesn't take direct messages. Reads via the varlo CLI." }
    default:
      return { icon: 'clock', text: `Queued until Varlo Roda on ${machineName} can deliver.` }
  }
}

export function statusText(message: { status: string; error?: string; how?: string; place?: string }): string {
  const { status, error = '', how, place } = message
  if (status === 'waiting') return 'Waiting'
  if (status !== 'failed') return how === 'mid_task' ? 'Reached it mid-task' : 'Reached it at its next turn'
  if (error !== 'visible_outside') return FAILED[error] ?? "Couldn't reach it"
  return `Not delivered: this run is visible outside ${placeName(place)}, so it can't hear messages from there.`
}

/** For whoever may not read the messages. */
export function unreadableText(waiting: number, person: string): string {
  const count = waiting > 0 ? `${counted(waiting, 'message')} waiting. ` : ''
  return `${count}Only ${person} reads what it's sent.`
}

function placeName(place: string | undefined): string {
  if (!place) return 'where this was posted'
  const conversation = place.replace(/^a thread in /, '')
  return conversation === 'a direct message' ? 'that direct message' : conversation
}
