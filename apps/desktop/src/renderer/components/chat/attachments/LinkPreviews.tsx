import type { Message } from '../../../lib/room/records'
import { IconButton } from '../../IconButton'
import { Picture } from '../../pictures/Picture'
import { OutsideLink } from '../OutsideLink'
import './LinkPreviews.css'

/** `onHide` removes them all, for everyone. */
export function LinkPreviews({ previews, onHide }: { previews: Message['previews']; onHide?: () => unknown }) {
  return previews.map(({ url, title, description, siteName, imageUrl }) => (
    <div key={url} className="link-preview">
      <div className="grow">
        <p className="small hush cut">{siteName || (URL.canParse(url) ? new URL(url).hostname : url)}</p>
        {title && (
          <OutsideLink href={url} className="link">
            {title}
          </OutsideLink>
        )}
        {description && <p className="link-preview-text">{description}</p>}
      </div>
      {imageUrl && <Picture src={imageUrl} alt="" />}
      {onHide && <IconButton icon="close" label="Remove previews" small onClick={onHide} />}
    </div>
  ))
}
