import type { api } from '@varlo/backend/api'
import type { Keep } from '@varlo/backend/lib/sharedBrowsers'
import type { Access } from '@varlo/protocol'
import type { FunctionArgs, FunctionReturnType } from 'convex/server'
import type { ReactNode } from 'react'
import type { Member, MemberId, WheelRequest } from '../../lib/room/records'
import type { PlaybackVolume } from './useBrowserVolume'

export type SharedBrowser = FunctionReturnType<typeof api.browsers.list>[number]
export type UrlSuggestion = FunctionReturnType<typeof api.browsers.suggestions>[number]
export type SavedLogin = FunctionReturnType<typeof api.savedLogins.list>[number]
export type SavedLoginId = SavedLogin['savedLoginId']
export type BrowserSize = 'side' | 'full'

export interface BrowserConnection {
  state: string
  message?: string
  closingInMs?: number | null
}

export interface BrowserPanelData {
  channelName: string
  configured: boolean
  envVar: string
  idleMinutes: number
  mostOpenAccess: Access
  /** Undefined while it loads. */
  browser: SharedBrowser | null | undefined
  ended: SharedBrowser | undefined
  suggestions: UrlSuggestion[]
  wheelRequests: WheelRequest[]
  me: MemberId
  isAdmin: boolean
  members: Member[]
  stage: ReactNode
  connection: BrowserConnection | undefined
  savedLogins: SavedLogin[]
  volume: PlaybackVolume
}

export interface LoginsActions {
  setKeep(savedLoginId: SavedLoginId, keep: Keep): unknown
  rename(savedLoginId: SavedLoginId, name: string): unknown
  forget(savedLoginId: SavedLoginId): unknown
}

export interface BrowserPanelActions extends LoginsActions {
  start(
    args: Pick<FunctionArgs<typeof api.browsers.start>, 'url' | 'access' | 'newSavedLogin' | 'savedLoginId'>,
  ): unknown
  end(): unknown
  openUrl(url: string): unknown
  suggestUrl(url: string): unknown
  openSuggestion(suggestionId: UrlSuggestion['suggestionId']): unknown
  dismissSuggestion(suggestionId: UrlSuggestion['suggestionId']): unknown
  setAccess(access: Access): unknown
  takeWheel(): unknown
  requestWheel(): unknown
  passWheel(to: MemberId): unknown
  answerWheelRequest(requestId: WheelRequest['requestId'], grant: boolean): unknown
  reconnect(): void
  setVolume(volume: PlaybackVolume): void
}

export interface PanelProps {
  data: BrowserPanelData
  actions: BrowserPanelActions
}
