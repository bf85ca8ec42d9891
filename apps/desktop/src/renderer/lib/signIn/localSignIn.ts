import type { LocalSignIn } from '../../../shared/signIn'

/**
 * The sign-in to the room on this computer. What the first view waits for is asked here and now, so that the answers come
 * while the window's other scripts still run.
 */
export const localSignIn = globalThis.varloSignIn && withFirstAnswers(globalThis.varloSignIn)

function withFirstAnswers(service: LocalSignIn): LocalSignIn {
  return {
    ...service,
    room: askedAhead(service.room),
    session: askedAhead(service.session),
    token: askedAhead(service.token),
  }
}

function askedAhead<Answer>(ask: () => Promise<Answer>): () => Promise<Answer> {
  let ahead: Promise<Answer> | undefined = ask()
  // Whoever takes the answer hears of its failure.
  ahead.catch(() => {})
  return async () => {
    try {
      // Without an answer nobody was signed in then, which may have changed.
      return (await ahead) ?? (await ask())
    } finally {
      ahead = undefined
    }
  }
}
