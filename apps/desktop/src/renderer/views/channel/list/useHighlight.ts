import { useCallback, useEffect, useState } from 'react'
import type { MessageId } from '../../../lib/room/records'

const HIGHLIGHT_MS = 2600

/** The message that stands out for a moment, because the reader was led to it. */
export function useHighlight(): [highlighted: MessageId | undefined, highlight: (messageId: MessageId) => void] {
  const [found, setFound] = useState<{ messageId: MessageId }>()
  useEffect(() => {
    if (!found) return
    const timer = setTimeout(() => setFound(undefined), HIGHLIGHT_MS)
    return () => clearTimeout(timer)
  }, [found])
  return [found?.messageId, useCallback((messageId) => setFound({ messageId }), [])]
}
