// Both ends of a hook call need this, and the command must stay quick to load.

/** In the bridge's answer to a hook: the claim to acknowledge once the rest has been printed. */
export const ACK_FIELD = 'varloAck'

export function hookDecision(behavior: 'allow' | 'deny', message?: string) {
  return { hookSpecificOutput: { hookEventName: 'PermissionRequest', decision: { behavior, message } } }
}

/** For a hook that reaches no run: the agent goes on, but nothing is allowed in the driver's name. */
export function unansweredHook(event: unknown, why?: string): object {
  return event === 'PermissionRequest' ? hookDecision('deny', why) : {}
}
