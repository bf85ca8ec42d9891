import { isRecord } from '@varlo/protocol/isRecord'
import { messageOf } from '@varlo/protocol/messageOf'

/** The objects that a page finds in its global scope, by name. A member's channel is "object.member". */
export type Surfaces = Record<string, Surface>

export interface Surface {
  constants?: Record<string, unknown>
  requests?: string[]
  notes?: string[]
  pushes?: string[]
}

/** A failure crosses as a value, so that no transport puts words of its own before the sentence. */
export type Outcome = { result?: unknown; error?: string }

export interface Transport {
  request(channel: string, args: unknown[]): Promise<Outcome>
  note(channel: string, args: unknown[]): void
  onPush(receive: (channel: string, carried: unknown[]) => void): void
}

/** Runs in the page, sent there as text: it must use nothing from outside its own body. */
export function buildSurfaces(surfaces: Surfaces, transport: Transport): [name: string, members: object][] {
  const listeners = new Set<{ channel: string; listener: (...carried: unknown[]) => void }>()
  transport.onPush((channel, carried) => {
    // Each in a task of its own, so that one that throws doesn't silence the rest.
    for (const entry of listeners) if (entry.channel === channel) queueMicrotask(() => entry.listener(...carried))
  })

  return Object.entries(surfaces).map(([name, { constants, requests = [], notes = [], pushes = [] }]) => {
    const members: Record<string, unknown> = { ...constants }
    for (const member of requests) {
      members[member] = async (...args: unknown[]) => {
        const { result, error } = await transport.request(`${name}.${member}`, args)
        if (error !== undefined) throw new Error(error)
        return result
      }
    }
    for (const member of notes) members[member] = (...args: unknown[]) => transport.note(`${name}.${member}`, args)
    for (const member of pushes) {
      members[member] = (listener: (...carried: unknown[]) => void) => {
        const entry = { channel: `${name}.${member}`, listener }
        listeners.add(entry)
        return () => void listeners.delete(entry)
      }
    }
    return [name, Object.freeze(members)]
  })
}

export async function outcomeOf(work: () => unknown): Promise<Outcome> {
  try {
    return { result: await work() }
  } catch (error) {
    return { error: messageOf(error) }
  }
}

export function readCall(value: unknown): { channel: string; args: unknown[] } | undefined {
  if (!isRecord(value) || typeof value.channel !== 'string' || !Array.isArray(value.args)) return undefined
  return { channel: value.channel, args: value.args }
}
