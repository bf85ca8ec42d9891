import type { NamedRun } from '../channels/tables'

// The room has no tasks or runs yet, so no message names one.

export async function requireMentionedWork(..._all: unknown[]) {
  return { mentionedTasks: [], mentionedRuns: [] }
}

export async function requireAddressedRuns(..._all: unknown[]): Promise<NamedRun[]> {
  return []
}

export async function sendToRuns(..._all: unknown[]): Promise<void> {}
