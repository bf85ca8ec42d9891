import { api } from '@varlo/backend/api'
import { type ReactNode, type Ref, useEffect, useState } from 'react'
import { HtmlFrame } from '../../components/chat/HtmlFrame'
import { PdfFrame } from '../../components/files/PdfFrame'
import { useDownload } from '../../components/files/useDownload'
import type { FileId, ProjectFile } from '../../lib/room/records'
import { errorMessage, useToast, useZozuMutation } from '../../lib/session'
import { onDemand } from '../onDemand'
import { useFirstScene } from './canvas/useScene'
import type { Comments } from './comments/useComments'
import type { ViewerPins } from './comments/viewerPins'
import type { DocHandle } from './doc/DocViewer'
import { baseName } from './fileKinds'
import { ImageViewer } from './ImageViewer'
import { attemptShapeSave, withoutRepeats } from './sync/shapeSaves'
import { useUnsavedTexts } from './useUnsavedTexts'

const OPENING = <Status>Opening…</Status>

const DocViewer = onDemand(async () => (await import('./doc/DocViewer')).DocViewer, OPENING)
const CanvasViewer = onDemand(async () => (await import('./canvas/CanvasViewer')).CanvasViewer, OPENING)

interface FileViewerProps {
  file: ProjectFile
  comments: Comments
  doc: Ref<DocHandle>
  isJustMade: boolean
  /** When the person first changes a Doc. */
  onWrite: () => void
  /** What stands over a deleted Doc. */
  deleted: ((doc: DocHandle) => ReactNode) | undefined
}

export function FileViewer(props: FileViewerProps) {
  const { file, comments, isJustMade } = props
  const { fileId, name, format, content = '', version = 0, url } = file
  switch (format) {
    case 'canvas':
      return <Canvas fileId={fileId} name={baseName(name)} isJustMade={isJustMade} {...comments.viewerPins} />
    case 'markdown':
      return <Doc {...props} />
    case 'html':
      return (
        <div className="files-page">
          <HtmlFrame key={version} html={content} title={name} />
        </div>
      )
    case 'pdf':
    case 'image':
      return url && <Downloaded key={url} file={file} url={url} comments={comments} />
    default:
      // A newer room may have more kinds.
      format satisfies never
      return <Status>This version of the app can't show this kind of file.</Status>
  }
}

function Doc({ file, comments, doc, isJustMade, onWrite, deleted }: FileViewerProps) {
  const { fileId, content = '', version = 0 } = file
  const unsaved = useUnsavedTexts()
  const edit = useZozuMutation(api.files.edit)
  useEffect(() => void DocViewer.fetchScript(), [])
  if (!unsaved) return OPENING
  return (
    <DocViewer
      {...{ fileId, content, version, unsaved, isJustMade, onWrite, deleted, ...comments.viewerPins }}
      ref={doc}
      updatedBy={file.updatedBy.name}
      onFound={comments.setFound}
      onSave={(text, baseVersion) =>
        edit({ fileId, content: text, baseVersion }).catch((error) => ({ conflict: errorMessage(error) }))
      }
    />
  )
}

function Downloaded({ file, url, comments }: Pick<FileViewerProps, 'file' | 'comments'> & { url: string }) {
  const bytes = useDownload(url)
  if (!bytes) return <Status>Downloading…</Status>
  if (bytes instanceof Error) return <Status>This file couldn't be downloaded: {bytes.message}</Status>
  return file.format === 'pdf' ? (
    <PdfFrame {...comments.viewerPins} data={bytes} title={file.name} onEscape={comments.cancelPin} />
  ) : (
    <Picture {...comments.viewerPins} bytes={bytes} file={file} />
  )
}

function Picture({
  bytes,
  file: { name, contentType },
  ...viewerPins
}: ViewerPins & { bytes: ArrayBuffer; file: ProjectFile }) {
  const [src, setSrc] = useState<string>()
  useEffect(() => {
    const address = URL.createObjectURL(new Blob([bytes], { type: contentType }))
    setSrc(address)
    return () => URL.revokeObjectURL(address)
  }, [bytes, contentType])
  return src && <ImageViewer {...viewerPins} src={src} name={name} />
}

interface CanvasProps extends ViewerPins {
  fileId: FileId
  name: string
  isJustMade: boolean
}

function Canvas({ fileId, name, isJustMade, ...viewerPins }: CanvasProps) {
  const unsaved = useUnsavedTexts()
  const scene = useFirstScene(fileId)
  const save = useZozuMutation(api.canvas.save)
  const { show } = useToast()
  useEffect(() => void CanvasViewer.fetchScript(), [])
  if (!scene || !unsaved) return <Status>Opening the canvas…</Status>
  return (
    <CanvasViewer
      {...{ fileId, name, isJustMade, scene, unsaved, ...viewerPins }}
      onSave={(batch) => attemptShapeSave(batch, (elements) => save({ fileId, elements }))}
      onRejected={withoutRepeats(show)}
    />
  )
}

function Status({ children }: { children: ReactNode }) {
  return (
    <p className="files-status hush" role="status">
      {children}
    </p>
  )
}
