import { type Infer, v } from 'convex/values'
import { oneOf } from './shapes'

export const vSpacePower = oneOf('running', 'stopped', 'suspended')
export type SpacePower = Infer<typeof vSpacePower>

export const vFoundSpace = v.object({
  spaceRef: v.string(),
  name: v.string(),
  os: v.optional(v.string()),
  kind: v.optional(v.string()),
  /** Absent means running. */
  state: v.optional(vSpacePower),
})
export type FoundSpace = Infer<typeof vFoundSpace>

// With a screenshot's id, points are pixels of that image; without, the screen's logical points.
const screenshotId = v.optional(v.string())

export const vSpaceAction = v.union(
  v.object({ kind: v.literal('screenshot') }),
  v.object({
    kind: v.literal('click'),
    x: v.number(),
    y: v.number(),
    button: v.optional(oneOf('left', 'right', 'middle')),
    count: v.optional(v.number()),
    screenshotId,
  }),
  v.object({ kind: v.literal('move'), x: v.number(), y: v.number(), screenshotId }),
  v.object({
    kind: v.literal('scroll'),
    dx: v.number(),
    dy: v.number(),
    x: v.optional(v.number()),
    y: v.optional(v.number()),
    screenshotId,
  }),
  v.object({ kind: v.literal('key'), keys: v.array(v.string()) }),
  v.object({ kind: v.literal('type'), text: v.string() }),
)
export type SpaceAction = Infer<typeof vSpaceAction>

export const vSpaceScreenshot = v.object({
  /** In base64. */
  image: v.string(),
  format: oneOf('jpeg', 'png'),
  width: v.number(),
  height: v.number(),
  screenshotId,
})
export type SpaceScreenshot = Infer<typeof vSpaceScreenshot>
