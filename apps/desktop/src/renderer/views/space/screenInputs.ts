import type { Id } from '@varlo/backend/dataModel'
import type { Access } from '@varlo/protocol'
import type {
  Member,
  MemberId,
  SharedSpace,
  SpaceActionRow,
  SpaceSuggestion,
  WheelRequest,
} from '../../lib/room/records'
import type { Stage } from './spaceStage'

export interface SpaceControls {
  back(): void
  retry(): unknown
  setAccess(access: Access): unknown
  takeWheel(): unknown
  requestWheel(): unknown
  passWheel(to: MemberId): unknown
  answerWheel(answer: { requestId: Id<'wheelRequests'>; grant: boolean }): unknown
  /** Resolves to nothing when the room didn't take it. */
  suggest(text: string): Promise<unknown>
  answerSuggestion(answer: { suggestionId: Id<'suggestions'>; done: boolean }): unknown
  stopSharing(): unknown
}

export interface ScreenInputs {
  space: SharedSpace
  me: MemberId
  members: Member[]
  ownsMachine: boolean
  isOffline: boolean
  stage: Stage
  requests: WheelRequest[]
  suggestions: SpaceSuggestion[]
  actions: SpaceActionRow[]
  on: SpaceControls
}
