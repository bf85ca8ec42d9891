import { type ReactNode, useSyncExternalStore } from 'react'
import type { Store } from '../lib/react/store'
import { Button } from './Button'
import { CopyButton } from './Copy'
import { TextArea } from './Input'
import { Notice } from './Notice'
import './composer/Composer.css'
import './LeftWords.css'

interface LeftWordsProps {
  /** What stood in the box. */
  unsent: Store<string>
  /** In place of a conversation's message box. */
  asComposer?: boolean
  /** Why they can't be sent any more, where nothing else says so. */
  children?: ReactNode
}

/** Stands where a box was that has gone with unsent words in it. */
export function LeftWords({ unsent, asComposer, children }: LeftWordsProps) {
  const text = useSyncExternalStore(unsent.subscribe, unsent.read)
  if (text.trim() === '') return null
  const notice = (
    <Notice className="left-words">
      <p>{children} Your text is still here.</p>
      <TextArea readOnly rows={1} aria-label="Your text" value={text} />
      <div>
        <Button small variant="quiet" onClick={() => unsent.write('')}>
          Discard
        </Button>
        <CopyButton text={text} />
      </div>
    </Notice>
  )
  return asComposer ? <div className="composer">{notice}</div> : notice
}
