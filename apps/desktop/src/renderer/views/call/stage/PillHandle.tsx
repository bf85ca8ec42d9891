import type { KeyboardEvent, PointerEvent, RefObject } from 'react'
import { IconButton } from '../../../components/IconButton'
import { type CallLayout, callLayout, updateCallLayout } from '../../../lib/call/layout/stageLayout'
import { fieldInUse } from '../../../lib/navigation/keepWriting'
import { follow } from './follow'

/** Puts the call's controls above the stage or under it. */
export function PillHandle({ bar }: { bar: RefObject<HTMLElement | null> }) {
  function drag(event: PointerEvent) {
    const pill = bar.current
    if (event.button !== 0 || !pill) return
    event.preventDefault()
    follow(event, {
      thresholdPx: 0,
      onMove(_dx, dy) {
        pill.toggleAttribute('data-moving', true)
        pill.style.translate = `0 ${Math.round(dy)}px`
      },
      onEnd(isDropped) {
        const stage = pill.parentElement?.querySelector(':scope > :is(.stage, [data-docked])')
        if (isDropped && stage) put(middleOf(pill) > middleOf(stage) ? 'bottom' : 'top')
        pill.removeAttribute('data-moving')
        pill.style.translate = ''
        if (!fieldInUse()) pill.querySelector<HTMLElement>('.stage-grip')?.focus()
      },
    })
  }

  function moveByKey(event: KeyboardEvent) {
    if (event.key !== 'ArrowUp' && event.key !== 'ArrowDown') return
    event.preventDefault()
    put(event.key === 'ArrowUp' ? 'top' : 'bottom')
  }

  return (
    <IconButton
      small
      icon="grip"
      label="Move the call controls"
      className="stage-grip"
      onPointerDown={drag}
      onKeyDown={moveByKey}
    />
  )
}

function put(pill: CallLayout['pill']): void {
  if (callLayout().pill !== pill) updateCallLayout({ pill })
}

function middleOf(element: Element): number {
  const { top, height } = element.getBoundingClientRect()
  return top + height / 2
}
