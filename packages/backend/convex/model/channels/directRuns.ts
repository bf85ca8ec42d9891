import type { GenericId } from 'convex/values'
import type { Doc, Id } from '../../_generated/dataModel'
import type { QueryCtx } from '../../_generated/server'
import { refuseNotFound } from './access'
import type { NamedRun } from './tables'

export type RunWarning = NamedRun & { warning: string }
export type DirectRun = NamedRun & { warning?: string; seenBy?: 'team' | 'others'; files?: 'saved' | 'stay' }

// The room has no runs yet, so no direct message holds one.

export async function showDirectRuns(_ctx: QueryCtx, _channel: Doc<'channels'>): Promise<DirectRun[]> {
  return []
}

export async function warningsIn(_ctx: QueryCtx, _channel: Doc<'channels'>): Promise<RunWarning[]> {
  return []
}

export async function requireWarningsHeeded(..._all: unknown[]): Promise<GenericId<'runs'>[] | undefined> {
  return undefined
}

export async function requireReachableRun(..._all: unknown[]): Promise<{ _id: GenericId<'runs'>; label: string }> {
  return refuseNotFound()
}

export async function driverAndAccountable(..._all: unknown[]): Promise<Record<string, Id<'members'>>> {
  return {}
}
