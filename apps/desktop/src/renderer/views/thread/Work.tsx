import { memo, type ReactNode, useState } from 'react'
import { CodeBlock } from '../../components/Cmd'
import { Icon } from '../../components/Icon'
import { StateIcon } from '../../components/StateIcon'
import { sameValue } from '../../lib/react/sameValue'
import type { ShownThreadItem } from '../../lib/room/records'
import { isRunning, stepAtWork, workLine } from './blocks'
import { Diff } from './Diff'

/** A stretch of steps, folded into one line. */
export function Work({ items }: { items: ShownThreadItem[] }) {
  const state = stepAtWork(items) ? 'working' : items.at(-1)?.failed ? 'failed' : 'done'
  return (
    <Folded state={state} line={<span className="cut">{workLine(items)}</span>}>
      {items.map((item) => (
        <Step key={item.itemId} item={item} />
      ))}
    </Folded>
  )
}

const Step = memo(function Step({ item }: { item: ShownThreadItem }) {
  const { kind, title, additions, deletions, exitCode } = item
  const label =
    kind === 'reasoning' ? 'Thinking' : kind === 'tool' ? title || 'Tool call' : `Edited ${title || 'a file'}`
  const line = (
    <>
      <span className={kind === 'tool' ? 'cut digits' : 'cut'}>{label}</span>
      {(additions ?? deletions) !== undefined && (
        <span className="hush">{` +${additions ?? 0} −${deletions ?? 0}`}</span>
      )}
      {Boolean(exitCode) && <span className="bad"> exit {exitCode}</span>}
    </>
  )
  return (
    <Folded state={isRunning(item) ? 'working' : item.failed ? 'failed' : 'done'} line={line}>
      {bodyOf(item)}
    </Folded>
  )
}, sameValue)

function bodyOf({ kind, text, diff, input, output, cut }: ShownThreadItem): ReactNode {
  if (kind === 'reasoning') return text && <p className="thread-thought">{text}</p>
  if (kind === 'file_change') return diff && <Diff diff={diff} />
  if (!output && !input) return undefined
  return (
    <>
      <CodeBlock className="thread-output">
        {input && output && <b>{`$ ${input}\n`}</b>}
        {output || input}
      </CodeBlock>
      {cut && <p className="help">Showing last 4,000 characters.</p>}
    </>
  )
}

interface FoldedProps {
  state: 'working' | 'failed' | 'done'
  line: ReactNode
  /** Without any it can't be opened. */
  children: ReactNode
}

function Folded({ state, line, children }: FoldedProps) {
  const [isOpen, setOpen] = useState(false)
  return (
    <div className="thread-fold">
      <button type="button" aria-expanded={isOpen} disabled={!children} onClick={() => setOpen(!isOpen)}>
        <Icon name="chevron" size={12} />
        <StateIcon state={state} />
        {line}
      </button>
      {isOpen && children && <div>{children}</div>}
    </div>
  )
}
