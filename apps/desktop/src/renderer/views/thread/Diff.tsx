import { useMemo } from 'react'
import { CodeBlock } from '../../components/Cmd'
import { useRowsInSight } from '../../lib/react/useRowsInSight'
import { diffLines } from './blocks'

const LINE_PX = 18
const BOX_PX = 480
// A minified file is one line, and laying out all of it would halt the window.
const LINE_LENGTH_MAX = 2_000

export function Diff({ diff }: { diff: string }) {
  const lines = useMemo(() => diffLines(diff.replace(/\n$/, '')), [diff])
  // Of a diff of up to a few hundred lines all are drawn, so that it can be selected whole.
  const spare = diff.length < 30_000 ? 200 : 20
  const { first, end, padding, onScroll } = useRowsInSight({
    count: lines.length,
    rowHeight: LINE_PX,
    boxHeight: BOX_PX,
    spare,
  })
  return (
    <CodeBlock
      className="thread-diff"
      style={{ maxHeight: BOX_PX, lineHeight: `${LINE_PX}px` }}
      tabIndex={0}
      onScroll={onScroll}
    >
      <code style={padding}>
        {lines.slice(first, end).map(({ text, kind }, index) => (
          <span key={first + index} data-kind={kind}>
            {`${text.length > LINE_LENGTH_MAX ? `${text.slice(0, LINE_LENGTH_MAX)}…` : text}\n`}
          </span>
        ))}
      </code>
    </CodeBlock>
  )
}
