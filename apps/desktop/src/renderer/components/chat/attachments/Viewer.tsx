import type { ReactNode } from 'react'
import type { MessageAttachment } from '../../../lib/room/records'
import { Button } from '../../Button'
import { Dialog } from '../../Dialog'
import { PdfFrame } from '../../files/PdfFrame'
import { useDownload } from '../../files/useDownload'

export interface ViewerProps {
  file: MessageAttachment
  url: string
  saveMenu?: ReactNode
  onDownload: () => unknown
  onClose: () => void
}

export function Viewer({ file, url, saveMenu, onDownload, onClose }: ViewerProps) {
  const footer = (
    <>
      {saveMenu}
      <span className="grow" />
      <Button icon="download" onClick={onDownload}>
        Download
      </Button>
    </>
  )
  return (
    <Dialog title={file.name} wide className="pdf-viewer" footer={footer} onClose={onClose}>
      <PdfAttachment key={url} url={url} name={file.name} onEscape={onClose} />
    </Dialog>
  )
}

/** The app fetches the file, since its frame may reach nothing. */
export function PdfAttachment({ url, name, onEscape }: { url: string; name: string; onEscape?: () => void }) {
  const result = useDownload(url)
  if (result instanceof ArrayBuffer) return <PdfFrame data={result} title={name} onEscape={onEscape} />
  return (
    <p className="pdf-viewer-status hush" role="status">
      {result ? `Couldn't load PDF: ${result.message}` : 'Downloading…'}
    </p>
  )
}
