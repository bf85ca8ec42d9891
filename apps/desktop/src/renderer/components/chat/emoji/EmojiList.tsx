import { type KeyboardEvent, useRef, useState } from 'react'
import { recentEmoji } from './recent'
import { emojiName } from './search'
import { EMOJI } from './table'

const COLUMNS = 8
const HEADING_SLACK_PX = 4
const STEPS: Record<string, number> = { ArrowLeft: -1, ArrowRight: 1, ArrowUp: -COLUMNS, ArrowDown: COLUMNS }
const TABLE_GROUPS = EMOJI.map(({ name, items }) => ({ name, emoji: items.map(([emoji]) => emoji) }))

interface Choosing {
  onPick: (emoji: string, byKey: boolean) => void
  onPoint: (emoji: string | undefined) => void
}

/** All groups in one list, under a row of buttons that lead to each. */
export function EmojiGroups({ onPick, onPoint }: Choosing) {
  const [groups] = useState(() => [{ name: 'Recent', emoji: recentEmoji() }, ...TABLE_GROUPS].filter(hasEmoji))
  const [current, setCurrent] = useState(0)
  const list = useRef<HTMLDivElement>(null)
  const groupTops = () => Array.from(list.current?.querySelectorAll('section') ?? [], ({ offsetTop }) => offsetTop)

  function followScroll() {
    const top = (list.current?.scrollTop ?? 0) + HEADING_SLACK_PX
    setCurrent(groupTops().findLastIndex((groupTop) => groupTop <= top))
  }

  return (
    <>
      <div className="emoji-groups">
        {groups.map(({ name }, index) => (
          <button
            key={name}
            type="button"
            aria-current={index === current}
            onClick={() => list.current?.scrollTo({ top: groupTops()[index] })}
          >
            {name}
          </button>
        ))}
      </div>
      <div ref={list} className="emoji-list" onScroll={followScroll} onPointerLeave={() => onPoint(undefined)}>
        {groups.map(({ name, emoji }) => (
          <section key={name}>
            <h3>{name}</h3>
            <EmojiGrid label={name} emoji={emoji} onPick={onPick} onPoint={onPoint} />
          </section>
        ))}
      </div>
    </>
  )
}

interface EmojiGridProps extends Choosing {
  label: string
  emoji: string[]
  /** Marks the one that Enter picks. */
  marksFirst?: boolean
}

/** One stop for Tab; the arrows move inside it. */
export function EmojiGrid({ label, emoji, marksFirst, onPick, onPoint }: EmojiGridProps) {
  return (
    <fieldset className="emoji-grid" aria-label={label}>
      {emoji.map((one, index) => (
        <button
          key={one}
          type="button"
          tabIndex={index === 0 ? 0 : -1}
          aria-label={`${emojiName(one) ?? ''} ${one}`.trim()}
          data-first={(marksFirst && index === 0) || undefined}
          onClick={(event) => onPick(one, event.detail === 0)}
          onKeyDown={moveFocus}
          onPointerEnter={() => onPoint(one)}
          onFocus={() => onPoint(one)}
        >
          {one}
        </button>
      ))}
    </fieldset>
  )
}

function hasEmoji({ emoji }: { emoji: string[] }): boolean {
  return emoji.length > 0
}

function moveFocus(event: KeyboardEvent<HTMLButtonElement>): void {
  const step = STEPS[event.key]
  if (!step) return
  event.preventDefault()
  const buttons = [...(event.currentTarget.closest('.emoji-list')?.querySelectorAll('button') ?? [])]
  buttons[buttons.indexOf(event.currentTarget) + step]?.focus()
}
