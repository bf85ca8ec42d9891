import { useEffect, useState } from 'react'
import type { MessageAttachment } from '../../../lib/room/records'
import { Button } from '../../Button'
import { Dialog } from '../../Dialog'
import { PdfFrame } from '../../files/PdfFrame'

export interface ViewerProps {
  file: MessageAttachment
  url: string
  onDownload: () => unknown
  onClose: () => void
}

export function Viewer({ file, url, onDownload, onClose }: ViewerProps) {
  const download = (
    <Button icon="download" onClick={onDownload}>
      Download
    </Button>
  )
  return (
    <Dialog title={file.name} wide className="pdf-viewer" footer={download} onClose={onClose}>
      <PdfAttachment key={url} url={url} name={file.name} onEscape={onClose} />
    </Dialog>
  )
}

/** The app fetches the file, since its frame may reach nothing. */
export function PdfAttachment({ url, name, onEscape }: { url: string; name: string; onEscape?: () => void }) {
  const [result, setResult] = useState<ArrayBuffer | Error>()

  useEffect(() => {
    const life = new AbortController()
    const show = (outcome: ArrayBuffer | Error) => life.signal.aborted || setResult(outcome)
    fetchBytes(url, life.signal).then(show, show)
    return () => life.abort()
  }, [url])

  if (result instanceof ArrayBuffer) return <PdfFrame data={result} title={name} onEscape={onEscape} />
  return (
    <p className="pdf-viewer-status hush" role="status">
      {result ? `Couldn't load PDF: ${result.message}` : 'Downloading…'}
    </p>
  )
}

async function fetchBytes(url: string, signal: AbortSignal): Promise<ArrayBuffer> {
  const response = await fetch(url, { signal })
  if (!response.ok) throw new Error(`Download failed (${response.status})`)
  return response.arrayBuffer()
}
