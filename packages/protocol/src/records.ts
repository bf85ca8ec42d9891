import { type Infer, v } from 'convex/values'
import { ACCESS_LEVELS, RUNTIME_MODES } from './scales'
import { oneOf } from './shapes'

export const vAccess = oneOf(...ACCESS_LEVELS)
export const vRuntimeMode = oneOf(...RUNTIME_MODES)

/** Who the room says is acting. The bridge only compares ids: the room has checked every right. */
export const vActorRef = v.object({ memberId: v.string(), name: v.string() })
export type ActorRef = Infer<typeof vActorRef>

/** Ceilings set on the computer itself. No request of the room takes the bridge beyond them. */
export const vMachineLimits = v.object({ mostOpenAccess: vAccess, slots: v.number(), longestProfileMs: v.number() })
export type MachineLimits = Infer<typeof vMachineLimits>

export const vRunSource = v.union(
  v.object({ kind: v.literal('terminal'), terminalId: v.string() }),
  v.object({ kind: v.literal('thread'), threadRef: v.string() }),
)
export type RunSource = Infer<typeof vRunSource>

export const vReportedRunState = oneOf('working', 'waiting', 'done', 'failed', 'unknown', 'stopped')
export type ReportedRunState = Infer<typeof vReportedRunState>

export const vQuestion = v.object({
  id: v.string(),
  header: v.string(),
  question: v.string(),
  options: v.array(v.object({ label: v.string(), description: v.optional(v.string()) })),
  multiSelect: v.optional(v.boolean()),
  allowCustomAnswer: v.optional(v.boolean()),
})
export type Question = Infer<typeof vQuestion>

/** By question id: one option's label, several labels, or the person's own words. */
export const vAnswers = v.record(v.string(), v.union(v.string(), v.array(v.string())))
export type Answers = Infer<typeof vAnswers>

export const vPrompt = v.object({
  kind: oneOf('approval', 'question'),
  text: v.string(),
  questions: v.optional(v.array(vQuestion)),
  action: v.optional(v.string()),
  hardToUndo: v.optional(v.boolean()),
  /** An answer takes effect only while the prompt of this id is the open one. */
  promptId: v.optional(v.string()),
})
export type Prompt = Infer<typeof vPrompt>

export const vZozuFile = v.object({
  name: v.string(),
  kind: oneOf('image', 'pdf', 'file'),
  mimeType: v.string(),
  size: v.number(),
  url: v.string(),
})
export type ZozuFile = Infer<typeof vZozuFile>

/** Where the room takes a file's bytes. */
export const vUploadPlace = v.object({ uploadUrl: v.string(), uploadId: v.string() })

export const vT3PairingState = oneOf('connected', 'unreachable', 'needs_pairing')
export type T3PairingState = Infer<typeof vT3PairingState>

export const vRunHearing = oneOf('mid_task', 'between_turns', 'none')
export type RunHearing = Infer<typeof vRunHearing>

export const vRunMessageHow = oneOf('mid_task', 'next_turn')
export type RunMessageHow = Infer<typeof vRunMessageHow>

export const vThreadApprovalResultStatus = oneOf('delivered', 'refused', 'unavailable', 'unknown', 'obsolete')
export type ThreadApprovalResultStatus = Infer<typeof vThreadApprovalResultStatus>
