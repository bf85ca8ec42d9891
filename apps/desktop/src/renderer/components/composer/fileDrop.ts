import type { ClipboardEvent, DragEvent } from 'react'

/** Handlers that make a box take dropped files, and keep them from any box around it. */
export function fileDrop(addFiles: (files: File[]) => void) {
  return {
    onDragOver(event: DragEvent) {
      if (dragsFiles(event)) take(event)
    },
    onDrop(event: DragEvent) {
      if (event.dataTransfer.files.length === 0) return
      take(event)
      addFiles([...event.dataTransfer.files])
    },
  }
}

/** A paste that holds files adds them, and no text. */
export function filePaste(addFiles: (files: File[]) => void) {
  return (event: ClipboardEvent) => {
    const { files, types } = event.clipboardData
    // A spreadsheet gives a picture of the copied cells too.
    const isText = types.includes('text/plain') && types.includes('text/html')
    if (files.length === 0 || isText) return
    event.preventDefault()
    addFiles([...files])
  }
}

export function dragsFiles(event: DragEvent): boolean {
  return event.dataTransfer.types.includes('Files')
}

function take(event: DragEvent): void {
  event.preventDefault()
  event.stopPropagation()
}
