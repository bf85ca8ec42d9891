import { useEffect, useState } from 'react'
import { copyText } from '../lib/app/clipboard'
import { Button } from './Button'
import { Tip } from './Tip'
import './Copy.css'

const COPIED = { words: 'Copied', icon: 'tick', shownMs: 2000 } as const
const FAILED = { words: "Couldn't copy", icon: 'alert', shownMs: 4000 } as const

interface CopyButtonProps {
  /** A function is asked at the press, such as for a link that is fetched then. */
  text: string | (() => Promise<string>)
  label?: string
  primary?: boolean
  disabled?: boolean
  /** The hover hint. */
  title?: string
}

export function CopyButton({ text, label = 'Copy', primary, disabled, title }: CopyButtonProps) {
  const [outcome, setOutcome] = useState<typeof COPIED | typeof FAILED>()
  const hasFailed = outcome?.words === FAILED.words

  useEffect(() => {
    if (!outcome) return
    const timer = setTimeout(() => setOutcome(undefined), outcome.shownMs)
    return () => clearTimeout(timer)
  }, [outcome])

  // Each press stores an object of its own, so that the time starts over.
  async function copy() {
    try {
      await copyText(typeof text === 'string' ? text : await text())
      setOutcome({ ...COPIED })
    } catch {
      setOutcome({ ...FAILED })
    }
  }

  return (
    <>
      <Tip label={title}>
        <Button
          small
          variant={primary ? 'primary' : 'plain'}
          icon={outcome?.icon ?? 'copy'}
          disabled={disabled}
          onClick={copy}
        >
          <span className="copy-words" data-label={label} data-copied={COPIED.words}>
            <span>{outcome?.words ?? label}</span>
          </span>
        </Button>
      </Tip>
      <span className="unseen" role="status">
        {outcome && (hasFailed ? `${FAILED.words}. Select the text and copy it.` : `${label}: copied`)}
      </span>
    </>
  )
}
