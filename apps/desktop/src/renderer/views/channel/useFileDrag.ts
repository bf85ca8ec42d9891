import { type DragEvent, useEffect, useState } from 'react'
import { dragsFiles, fileDrop } from '../../components/composer/fileDrop'

/** The handlers of a box that takes dropped files, and whether files hang over it. */
export function useFileDrag(addFiles: (files: File[]) => void) {
  // Every element inside the box reports its own entering and leaving.
  const [depth, setDepth] = useState(0)

  useEffect(() => {
    const life = new AbortController()
    for (const name of ['drop', 'dragend']) {
      window.addEventListener(name, () => setDepth(0), { capture: true, signal: life.signal })
    }
    return () => life.abort()
  }, [])

  return {
    isDropping: depth > 0,
    handlers: {
      ...fileDrop(addFiles),
      onDragEnter: (event: DragEvent) => dragsFiles(event) && setDepth((count) => count + 1),
      onDragLeave: () => setDepth((count) => Math.max(0, count - 1)),
    },
  }
}
