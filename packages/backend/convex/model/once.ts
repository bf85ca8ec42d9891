import type { MutationCtx } from '../_generated/server'

// Each function that runs has a scheduler of its own.
const asked = new WeakMap<MutationCtx['scheduler'], Set<string>>()

/** For a job that does the same however often one function asks for it: true the first time. */
export function isFirstIn({ scheduler }: MutationCtx, what: string): boolean {
  const known = asked.get(scheduler) ?? new Set()
  asked.set(scheduler, known)
  if (known.has(what)) return false
  known.add(what)
  return true
}
