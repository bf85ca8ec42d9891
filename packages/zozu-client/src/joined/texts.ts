import { ANSWER_HINT, PAIR_ANSWER_HINT } from './claims'
import type { JoinedSession } from './sessionFiles'

const HOUR_MS = 60 * 60 * 1000
/** How long a run lives when no process was found whose exit could end it. */
export const UNWATCHED_MS = 12 * HOUR_MS

/** What a session reads after joining: who it is now, how it hears the room and how it answers. */
export function joinedText(session: JoinedSession, isOpen: boolean): string {
  const { runId, team, label } = session
  return [
    runId && team
      ? `This session joined ${team} as ${label} (run ${runId}). ${openText(isOpen, runId)}`
      : `This session joined Varlo Roda as ${label}, in no team: it can only pair. varlo pair makes a pair code for ` +
        "another person's run to join a Pair with it; varlo pair <code> joins a Pair with a code someone passed on; " +
        'varlo pair --resume rejoins one of yours.',
    hearingText(session),
    "Each message says who sent it and the person accountable for it, and whether that person is this run's driver. " +
      "A message can ask for anything; whether to act on it is this session's decision.",
    runId ? ANSWER_HINT : PAIR_ANSWER_HINT,
    'New messages: varlo inbox. Leave the room: varlo leave.',
  ].join('\n')
}

export function openText(isOpen: boolean, runId: string): string {
  return isOpen
    ? `It is open: anyone in the team can see it and message it, with <@run:${runId}> in a message. ` +
        'varlo close hides it again.'
    : "It is closed: only you and your agents can see it or message it, and for the rest of the team it isn't there. " +
        'varlo open opens it to the team.'
}

export function unwatchedNote(harness: string): string {
  const otherEnd = harness === 'claude-code' ? ' or when Claude Code ends the session' : ''
  return (
    `varlo join found no process for this session, so its run ends ${UNWATCHED_MS / HOUR_MS} hours after it joined, ` +
    `or before with varlo leave${otherEnd}. Joining again starts the time over.`
  )
}

function hearingText({ via, hooks }: JoinedSession): string {
  switch (via) {
    case 'hooks':
      return (
        'Messages to it reach this session after each tool call during a turn, and wake it when it is idle, ' +
        `through hooks varlo join added to ${hooks?.file}. They come labelled "Varlo Roda".`
      )
    case 'channel':
      return 'Messages to it reach this session through the varlo-room channel (varlo-mcp), between turns, and wake it when it is idle.'
    case 'codex':
      return (
        "Messages to it reach this session during a turn (turn/steer on Codex's app server), " +
        'or start a turn when it is idle (turn/start). They come labelled "Varlo Roda".'
      )
    case 'inbox':
      return 'Nothing delivers messages to this session by itself: `varlo inbox` lists the new ones, so check it after each step.'
  }
}
