import { type Infer, v } from 'convex/values'

export const vVudTab = v.object({
  tabRef: v.string(),
  sessionRef: v.string(),
  session: v.string(),
  title: v.string(),
  command: v.string(),
  cwd: v.optional(v.string()),
  /** Present while the tab is shared. */
  terminalRef: v.optional(v.string()),
})
export type VudTab = Infer<typeof vVudTab>

/** Among a machine's `tools`, this says that its bridge can open and share Vud tabs. */
export const VUD_TABS_TOOL = 'vud-tabs'
