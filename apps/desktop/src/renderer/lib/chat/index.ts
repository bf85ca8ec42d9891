export {
  CHECKS_IN,
  MCP_EVENTS_REACH,
  memberMentionables,
  runDetail,
  runMentionables,
  teamRunWarning,
} from '@varlo/backend/lib/mentionables'
export {
  type Draft,
  decodeMentions,
  decodeWithPicks,
  encodeMentions,
  type Mentionable,
  type MentionPick,
  type NameOf,
  putBack,
} from '@varlo/backend/lib/mentions'
export type { MessageFormat } from '@varlo/backend/lib/mentionTokens'
export { attachmentProblem, uploadType } from '@varlo/protocol/attachmentRules'
export { latestOfRuns, questionChoices } from './agentRuns'
export { lastEditable, wroteIt } from './authorship'
export { deliveryLine } from './deliveryLine'
export { directMessageSize } from './directMessageSize'
export { emojiOnly } from './emojiOnly'
export { fileSize, shortName } from './fileWords'
export { continuesRun, dayLabel, type GroupPart, groupPart, sameDay } from './grouping'
export { insertMention, insideCodeFence, type MentionOption, mentionAt, mentionOptions } from './mentionOptions'
export { addPick, shiftPicks, type TextChange } from './picks'
export { reactedBy } from './reactedBy'
export { type ExcerptPart, searchExcerpt } from './searchExcerpt'
export { typingText } from './typing'
