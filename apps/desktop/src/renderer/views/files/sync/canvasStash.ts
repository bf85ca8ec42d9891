import { type CanvasShape, isShape, wins } from '@varlo/backend/lib/canvasShapes'
import { isRecord } from '@varlo/protocol/isRecord'
import type { GuardedStorage } from '../../../lib/preferences/storage'
import { readStoredJson } from '../../../lib/preferences/storedJson'

export type CanvasStash = ReturnType<typeof canvasStash>

/** A canvas's unsaved shapes on this computer. Read afresh each time: an earlier viewer may still be saving. */
export function canvasStash(storage: GuardedStorage, fileId: string) {
  const key = `varlo.canvas-pending.${fileId}`

  function read(): Map<string, CanvasShape> {
    const stored = readStoredJson(key, storage)
    const entries = Object.entries(isRecord(stored) ? stored : {})
    return new Map(entries.flatMap(([id, shape]) => (isShape(shape) && shape.id === id ? [[id, shape]] : [])))
  }

  function write(kept: Map<string, CanvasShape>): void {
    if (kept.size === 0) storage.remove(key)
    else storage.write(key, JSON.stringify(Object.fromEntries(kept)))
  }

  return {
    shapes: (): CanvasShape[] => [...read().values()],

    keep(shapes: readonly CanvasShape[]): void {
      if (shapes.length === 0) return
      const kept = read()
      for (const shape of shapes) if (wins(shape, kept.get(shape.id))) kept.set(shape.id, shape)
      write(kept)
    },

    /** Forgets the copies that these shapes equal or beat. */
    drop(shapes: readonly CanvasShape[]): void {
      const kept = read()
      const before = kept.size
      for (const shape of shapes) {
        const copy = kept.get(shape.id)
        if (copy && !wins(copy, shape)) kept.delete(shape.id)
      }
      if (kept.size < before) write(kept)
    },
  }
}
