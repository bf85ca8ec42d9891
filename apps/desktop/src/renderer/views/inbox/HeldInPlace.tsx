import { Component, type ReactNode, type RefObject } from 'react'

interface HeldInPlaceProps {
  scroller: RefObject<HTMLElement | null>
  isHeld: boolean
  children: ReactNode
}

/** When something new comes in above the row under the pointer, the list scrolls along, and that row stays. */
export class HeldInPlace extends Component<HeldInPlaceProps> {
  override getSnapshotBeforeUpdate(): (() => void) | null {
    const { scroller, isHeld } = this.props
    const row = isHeld && scroller.current?.querySelector('.inbox-row:hover')
    if (!row) return null
    const { top } = row.getBoundingClientRect()
    return () => {
      if (row.isConnected) scroller.current?.scrollBy({ top: row.getBoundingClientRect().top - top })
    }
  }

  override componentDidUpdate(_props: HeldInPlaceProps, _state: unknown, putBack: (() => void) | null): void {
    putBack?.()
  }

  override render() {
    return this.props.children
  }
}
