import { isRecord } from '@varlo/protocol'
import { useSyncExternalStore } from 'react'
import { SEGMENT, TOKEN } from '../../../shared/deepLinks'
import { desktop } from '../app/desktop'
import { sessionStore } from '../preferences/storage'
import { readStoredJson } from '../preferences/storedJson'
import { createStore } from '../react/store'
import { siteOrigin } from '../room/room'

export interface OpenLink {
  teamId: string
  /** The place inside the team. */
  path: string[]
}

interface PendingLinks {
  invite?: string
  open?: OpenLink
}

// The links are stored as well, because the sign-in service reloads the page while it signs someone in.
const INVITE_KEY = 'varlo.pendingInvite'
const OPEN_KEY = 'varlo.pendingOpen'
const MAX_PLACE_SEGMENTS = 4

const pending = createStore<PendingLinks>({ invite: pendingInvite(sessionStore.read(INVITE_KEY)), open: storedOpen() })

/** Takes the links that wait in the main process, now and whenever it announces more. */
export function startDeepLinks(): () => void {
  const take = () => void desktop.takeDeepLinks?.().then((links) => links.forEach(receive))
  take()
  return desktop.onDeepLink?.(take) ?? (() => {})
}

/** A newer link replaces the one of its kind that waits. */
export function receive(link: unknown): void {
  if (!isRecord(link)) return
  if (link.kind === 'invite') {
    const invite = pendingInvite(link.token)
    if (invite) change({ invite })
  } else if (link.kind === 'open' && Array.isArray(link.path) && link.path[0] === 'team') {
    const open = pendingOpen(link.path[1], link.path.slice(2))
    if (open) change({ open })
  }
}

export const pendingLinks = pending.read

export function useDeepLinks(): PendingLinks {
  return useSyncExternalStore(pending.subscribe, pending.read)
}

export function clearInvite(): void {
  change({ invite: undefined })
}

export function clearOpen(): void {
  change({ open: undefined })
}

/** An address that opens the app at this message, for anyone who can see it. */
export function messageLink(teamId: string, channelId: string, messageId: string): string {
  return `${siteOrigin()}/open#team/${teamId}/channel/${channelId}/message/${messageId}`
}

/** Goes where such a link points, without the way through a browser. False for any other address. */
export function openHere(address: string): boolean {
  const start = `${siteOrigin()}/open#`
  if (!address.startsWith(start)) return false
  receive({ kind: 'open', path: address.slice(start.length).split('/') })
  return true
}

function change(links: PendingLinks): void {
  const next = { ...pending.read(), ...links }
  keep(INVITE_KEY, next.invite)
  keep(OPEN_KEY, next.open && JSON.stringify(next.open))
  pending.write(next)
}

function keep(key: string, text: string | undefined): void {
  if (text) sessionStore.write(key, text)
  else sessionStore.remove(key)
}

function storedOpen(): OpenLink | undefined {
  const stored = readStoredJson(OPEN_KEY, sessionStore)
  return isRecord(stored) ? pendingOpen(stored.teamId, stored.path) : undefined
}

function pendingInvite(token: unknown): string | undefined {
  return typeof token === 'string' && TOKEN.test(token) ? token : undefined
}

function pendingOpen(teamId: unknown, path: unknown): OpenLink | undefined {
  const isPlace = Array.isArray(path) && path.length <= MAX_PLACE_SEGMENTS && path.every(isSegment)
  return isSegment(teamId) && isPlace ? { teamId, path } : undefined
}

function isSegment(value: unknown): value is string {
  return typeof value === 'string' && SEGMENT.test(value)
}
