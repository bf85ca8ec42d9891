import { useNow } from '../../lib/react/useNow'
import { clock } from '../../lib/words/format'

export function CallClock({ startedAt }: { startedAt: number }) {
  return (
    <span className="digits hush" title="Call duration">
      {clock(startedAt, useNow())}
    </span>
  )
}
