import { useRef, useState } from 'react'
import { fileSize } from '../../../lib/chat'
import type { MessageAttachment } from '../../../lib/room/records'
import { Icon } from '../../Icon'
import { Tip } from '../../Tip'
import { Lightbox, type Sender } from './Lightbox'
import { type AskForLink, addressOf, attachmentKey } from './links'
import { SaveMenu, type Saving } from './SaveMenu'
import { RestrictedImage, Thumbnail } from './Thumbnail'
import { Viewer } from './Viewer'
import './Attachments.css'

interface AttachmentsProps extends Saving {
  attachments: readonly MessageAttachment[]
  /** The only way to a restricted file. */
  link?: AskForLink
  from?: Sender
}

/** Images show inline, a PDF opens in its viewer, and anything else is downloaded by the system's browser. */
export function Attachments({ attachments, link, from, ...saving }: AttachmentsProps) {
  const { shown, open, close } = useOpenFile(link)
  const [tooLarge, setTooLarge] = useState<readonly string[]>([])
  const images = attachments.filter(
    (file) => file.kind === 'image' && canShow(file) && !tooLarge.includes(attachmentKey(file)),
  )
  const others = attachments.filter((file) => !images.includes(file))
  const position = images.findIndex(({ index }) => index === shown?.file.index)

  async function download(file: MessageAttachment) {
    const url = await addressOf(file, link, { download: true })
    if (url) window.open(url, '_blank', 'noopener,noreferrer')
  }

  function stepTo(image: MessageAttachment | undefined) {
    return image && (() => open(image))
  }

  const viewing = shown && {
    ...shown,
    saveMenu: <SaveMenu file={shown.file} {...saving} />,
    onClose: close,
    onDownload: () => download(shown.file),
  }
  return (
    <>
      {images.length > 0 && (
        <div className="attachments" data-single={images.length === 1 || undefined} data-in-use={shown && ''}>
          {images.map((file) => {
            const key = attachmentKey(file)
            const shared = { file, onOpen: () => open(file), onTooLarge: () => setTooLarge((keys) => [...keys, key]) }
            return file.restricted && link ? (
              <RestrictedImage key={key} link={link} {...shared} />
            ) : (
              <Thumbnail key={key} url={file.url} {...shared} />
            )
          })}
        </div>
      )}
      {others.length > 0 && (
        <div className="attachments" data-in-use={shown && ''}>
          {others.map((file) => (
            <div key={attachmentKey(file)} className="attachment-line">
              <FileChip
                file={file}
                onPress={() => (file.kind === 'pdf' && canShow(file) ? open(file) : download(file))}
              />
              <SaveMenu file={file} {...saving} />
            </div>
          ))}
        </div>
      )}
      {viewing?.file.kind === 'pdf' && <Viewer {...viewing} />}
      {viewing?.file.kind === 'image' && (
        <Lightbox
          {...viewing}
          from={from}
          position={images.length > 1 ? `${position + 1} of ${images.length}` : undefined}
          onPrevious={stepTo(images[position - 1])}
          onNext={stepTo(images[position + 1])}
        />
      )}
    </>
  )
}

function useOpenFile(link: AskForLink | undefined) {
  const [shown, setShown] = useState<{ file: MessageAttachment; url: string }>()
  // A link that comes after the viewer was closed must not open it again.
  const generation = useRef(0)

  async function open(file: MessageAttachment) {
    const asked = ++generation.current
    const url = await addressOf(file, link)
    if (url && asked === generation.current) setShown({ file, url })
  }

  function close() {
    generation.current++
    setShown(undefined)
  }

  return { shown, open, close }
}

function canShow(file: MessageAttachment): boolean {
  return Boolean(file.restricted || file.url)
}

function FileChip({ file, onPress }: { file: MessageAttachment; onPress: () => void }) {
  const isPdf = file.kind === 'pdf'
  return (
    <Tip label={isPdf ? 'Open in the PDF viewer' : 'Download'}>
      <button type="button" className="attachment-file" onClick={onPress}>
        <Icon name={isPdf ? 'pdf' : 'file'} size={16} />
        <span className="cut">{file.name}</span> <span className="small hush">{fileSize(file.size)}</span>
      </button>
    </Tip>
  )
}
