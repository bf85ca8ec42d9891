import { api } from '@varlo/backend/api'
import type { CanvasShape } from '@varlo/backend/lib/canvasShapes'
import { useEffect, useEffectEvent, useState } from 'react'
import type { FileId } from '../../../lib/room/records'
import { useZozuQuery } from '../../../lib/session'

const MAX_SENT_AGAIN = 50

export interface Scene {
  elements: CanvasShape[]
  revision: number
}

/** The scene as it is when the canvas opens. */
export function useFirstScene(fileId: FileId): Scene | undefined {
  const [first, setFirst] = useState<Scene>()
  const answer = useZozuQuery(api.canvas.scene, first ? 'skip' : { fileId })
  if (answer && !first) setFirst(answer)
  return first
}

/** Watches only what is saved after `revision`: the whole of a large scene would take seconds at each stroke. */
export function useSceneChanges(
  fileId: FileId,
  revision: number,
  onShapes: ((shapes: CanvasShape[]) => void) | undefined,
) {
  const [since, setSince] = useState(revision)
  const changes = useZozuQuery(api.canvas.scene, onShapes ? { fileId, since } : 'skip')
  const take = useEffectEvent((shapes: CanvasShape[]) => onShapes?.(shapes))
  useEffect(() => {
    if (!changes) return
    take(changes.elements)
    if (changes.elements.length > MAX_SENT_AGAIN) setSince(changes.revision)
  }, [changes])
}
