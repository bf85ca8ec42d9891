import { Component, type ReactNode } from 'react'
import { errorFields, log } from '../lib/reports/log'
import { reportCaught } from '../lib/reports/telemetry'
import { Button } from './Button'
import { Empty } from './Empty'

interface ViewBoundaryProps {
  onLeave?: () => void
  /** For content that brings its own box, such as a dialog: the box that the failure stands in instead. */
  frame?: (failure: ReactNode) => ReactNode
  /** For a part of a view: what stands in its place instead of the usual words. */
  failure?: (tryAgain: () => void) => ReactNode
  children: ReactNode
}

/** Keeps a failure, a refused query included, to the view where it happened. A new `key` clears it. */
export class ViewBoundary extends Component<ViewBoundaryProps, { hasFailed: boolean }> {
  override state = { hasFailed: false }

  static getDerivedStateFromError() {
    return { hasFailed: true }
  }

  override componentDidCatch(error: unknown): void {
    log.error('view', 'a view crashed', errorFields(error))
    reportCaught(error)
  }

  override render(): ReactNode {
    const { onLeave, frame, children } = this.props
    if (!this.state.hasFailed) return children
    const tryAgain = () => this.setState({ hasFailed: false })
    if (this.props.failure) return this.props.failure(tryAgain)
    const leave = () => {
      onLeave?.()
      // Leaving leads to this very view when it is the Inbox that failed.
      tryAgain()
    }
    const actions = (
      <>
        <Button small onClick={tryAgain}>
          Try again
        </Button>
        {onLeave && (
          <Button small onClick={leave}>
            Go to Inbox
          </Button>
        )}
      </>
    )
    const failure = (
      <Empty action={actions}>This view couldn't load. Active calls and the rest of the app are unaffected.</Empty>
    )
    return frame ? frame(failure) : failure
  }
}
