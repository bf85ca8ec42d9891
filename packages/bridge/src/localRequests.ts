import { type MachineLimits, wellFormed } from '@varlo/protocol'
import type { Bridge } from './bridge'
import { answerHook } from './claudeHooks/answerHook'
import type { LocalHandler } from './localSocket'
import { say } from './runPosts/say'
import { setLimits, stopSharing, unlink } from './sharing'
import { shareTerminal } from './terminals/start'

/**
 * Everything that may be asked over the local socket, by its `type`. Reaching the socket is right enough for the
 * person's own requests; one that acts for a terminal's run must pass `bridge.asTerminal`.
 */
export function localRequests(
  bridge: Bridge,
  saveLimits: (limits: MachineLimits) => Promise<unknown>,
): Record<string, LocalHandler> {
  const inboxOf = (request: Record<string, unknown>) => {
    const terminal = bridge.asTerminal(request)
    return terminal && bridge.inboxes.of(terminal)
  }
  return {
    hook: (request, { signal }) => answerHook(bridge, request, signal),
    'inbox-wait'(request, { signal, waitWithoutLimit }) {
      waitWithoutLimit()
      // Claude Code also raises SessionStart in the middle of a turn, after compacting.
      return inboxOf(request)?.inboxWait(signal, { endsTurn: request.event !== 'SessionStart' })
    },
    ack: (request) => inboxOf(request)?.acknowledge(String(request.claimId)),
    say: (request, { signal }) => say(bridge, request, signal),
    async share({ command, cwd, access }) {
      const asked = { command: optionalText(command), cwd: optionalText(cwd), access: optionalText(access) }
      return { localRef: await shareTerminal(bridge, asked) }
    },
    async limits(request) {
      const limits = await setLimits(bridge, request.limits)
      await saveLimits(limits)
      return limits
    },
    'stop-sharing': () => stopSharing(bridge),
    unlink: () => unlink(bridge),
    busy: () => ({ terminals: bridge.terminals.busyTerminals }),
  }
}

function optionalText(value: unknown): string | undefined {
  if (value === undefined) return undefined
  if (typeof value === 'string') return wellFormed(value)
  throw new Error('A text was expected.')
}
