import { type CanvasShape, shapeProblem } from '@varlo/backend/lib/canvasShapes'
import { refusalReason } from '@varlo/protocol/refusals'
import { errorMessage } from '../../../lib/room/errorMessage'
import type { ShapeSaveAttempt } from './canvasSaver'

// As long as its toast stays.
const QUIET_MS = 7000

/** A lapsed sign-in is tried again: it comes back by itself, and the shapes must still be there then. */
export async function attemptShapeSave(
  batch: CanvasShape[],
  save: (batch: CanvasShape[]) => Promise<unknown>,
): Promise<ShapeSaveAttempt> {
  // What the client can't even send would fail without a code, and be tried for ever.
  const problem = batch.map(shapeProblem).find(Boolean)
  if (problem) return { ok: false, kind: 'invalid', message: problem }
  try {
    await save(batch)
    return { ok: true }
  } catch (error) {
    const [code, message] = [refusalReason(error)?.code, errorMessage(error)]
    if (code === 'forbidden' || code === 'not_found') {
      return { ok: false, kind: 'refused', message: `The canvas can't be saved: ${message}` }
    }
    return { ok: false, kind: code === 'invalid' || code === 'too_large' ? 'invalid' : 'retry', message }
  }
}

/** A full canvas refuses each shape of a paste with the same words. */
export function withoutRepeats(show: (message: string) => void): (message: string) => void {
  let last = { message: '', at: 0 }
  return (message) => {
    if (message === last.message && Date.now() - last.at < QUIET_MS) return
    last = { message, at: Date.now() }
    show(message)
  }
}
