import { oneOf } from '@varlo/protocol'
import { type Infer, v } from 'convex/values'

export const VCPU_CHOICES = [1, 2, 4, 8]
export const USUAL_VCPUS = 2
export const GB_PER_VCPU = 2
export const REGION = 'iad1'
export const IDLE_MINUTES = 15

const time = v.optional(v.number())

/** What everyone in the team sees of a cloud machine. */
export const vCloudMachine = v.object({
  state: oneOf('creating', 'starting', 'running', 'stopping', 'stopped', 'failed', 'deleting', 'deleted'),
  /** `failed` because a stop failed: the box may still run. */
  stopFailed: v.boolean(),
  stopReason: v.optional(oneOf('idle', 'admin', 'provider', 'bridge_missing', 'start_failed')),
  stoppedAt: time,
  stopsIdleAt: time,
  startsAfterStop: v.boolean(),
  lastError: v.optional(v.string()),
  region: v.string(),
  vcpus: v.number(),
  idleMinutes: v.number(),
  provider: v.literal('vercel'),
  resourceName: v.string(),
  stateChangedAt: v.number(),
  wakeReason: v.optional(oneOf('created', 'work', 'member')),
  runningSince: time,
  sessionEndsAt: time,
})

export type CloudMachine = Infer<typeof vCloudMachine>
export type CloudState = CloudMachine['state']

export function isBooting(state: CloudState): boolean {
  return state === 'creating' || state === 'starting'
}

export function isUp(state: CloudState): boolean {
  return state === 'running' || isBooting(state)
}

export function isGone(state: CloudState): boolean {
  return state === 'deleting' || state === 'deleted'
}
