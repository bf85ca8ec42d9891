import { type ComponentProps, useEffect } from 'react'
import { Popover } from '../../components/Popover'
import './newConversation.css'

interface AnchoredPopoverProps extends Pick<ComponentProps<typeof Popover>, 'label' | 'children'> {
  anchor: HTMLElement
  onClose: () => void
}

/** Open for as long as it is drawn, with the keyboard in its first field. */
export function AnchoredPopover({ anchor, onClose, ...popover }: AnchoredPopoverProps) {
  useEffect(() => {
    window.addEventListener('resize', onClose)
    return () => window.removeEventListener('resize', onClose)
  }, [onClose])

  return (
    <Popover
      {...popover}
      open
      anchor={anchor}
      align="end"
      offset={6}
      className="new-conversation"
      finalFocus={false}
      onOpenChange={(_open, { reason }) => {
        onClose()
        if (reason === 'escape-key') anchor.focus()
      }}
    />
  )
}
