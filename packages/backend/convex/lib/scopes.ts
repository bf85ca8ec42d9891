/** What an agent's key may be granted, in the order in which people pick from them. */
export const SCOPE_IDS = [
  'messages.post',
  'zozu.read',
  'work.manage',
  'runs.start',
  'terminals.drive',
  'browsers.use',
  'spaces.drive',
  'approvals.answer',
  'people.invite',
  'pairs.join',
  'machines.manage',
  'team.admin',
] as const

export type Scope = (typeof SCOPE_IDS)[number]
