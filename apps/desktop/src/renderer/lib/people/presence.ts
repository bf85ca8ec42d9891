import { api } from '@varlo/backend/api'
import { useCallback } from 'react'
import { useNow } from '../react/useNow'
import type { MemberId } from '../room/records'
import { useSoftZozuQuery } from '../session'

export type PresenceState = 'active' | 'away' | 'offline'

export interface MemberPresence {
  presence: PresenceState
  lastSeenAt: number | undefined
  /** With it, the record is what a member's face takes as its presence. */
  label: string
}

// Two and a half beats.
const OFFLINE_AFTER_MS = 150_000
const PRESENCE_CLOCK_MS = 30_000

/** Looks up who is here. The function is a new one only when the room's rows or the clock have moved. */
export function usePresence(): (memberId: MemberId) => MemberPresence {
  const rows = useSoftZozuQuery(api.members.presence, {})
  const now = useNow(PRESENCE_CLOCK_MS)
  return useCallback(
    (memberId) => {
      const row = rows?.find((candidate) => candidate.memberId === memberId)
      const presence = presenceOf(row, now)
      return { presence, lastSeenAt: row?.lastSeenAt, label: presenceLabel(presence, row?.lastSeenAt, now) }
    },
    [rows, now],
  )
}

export function presenceOf(row: { lastSeenAt: number; active: boolean } | undefined, now: number): PresenceState {
  if (!row || now - row.lastSeenAt > OFFLINE_AFTER_MS) return 'offline'
  return row.active ? 'active' : 'away'
}

export function presenceLabel(presence: PresenceState, lastSeenAt: number | undefined, now: number): string {
  if (presence === 'active') return 'Active'
  if (presence === 'away') return 'Away'
  if (lastSeenAt === undefined) return 'Offline'
  const minutes = Math.max(1, Math.round((now - lastSeenAt) / 60_000))
  if (minutes < 60) return `Last seen ${minutes} min ago`
  const hours = Math.round(minutes / 60)
  if (hours < 24) return `Last seen ${hours} h ago`
  const days = Math.round(hours / 24)
  return `Last seen ${days} ${days === 1 ? 'day' : 'days'} ago`
}
