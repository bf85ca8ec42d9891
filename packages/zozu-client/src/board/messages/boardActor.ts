import type { Run } from '../run'

/** Who the bridge is on the board. A board that won't say tells it through the bridge's own posts. */
export async function ensureBridgeBoardActor(run: Run): Promise<void> {
  if (run.memory.bridgeBoardActor || run.meEndpointMissing) return
  try {
    const answer = await run.board.get('/me')
    run.meEndpointMissing = answer.status === 404 || answer.status === 405
    if (!answer.isOk) return
    const { actor, id } = answer.body()
    learnBridgeBoardActor(run, actor || id)
  } catch {
    // It is asked again when it is next needed.
  }
}

export function learnBridgeBoardActor({ memory }: Run, actor: string | undefined): void {
  if (actor) memory.bridgeBoardActor = actor
}
