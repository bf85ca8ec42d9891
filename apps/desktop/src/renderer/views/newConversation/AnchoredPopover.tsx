import { type ComponentProps, useEffect, useState } from 'react'
import { Popover } from '../../components/Popover'
import { fieldLeftByMouse } from '../../lib/navigation/keepWriting'
import './newConversation.css'

interface AnchoredPopoverProps extends Pick<ComponentProps<typeof Popover>, 'label' | 'children'> {
  anchor: HTMLElement
  onClose: () => void
}

/** Open for as long as it is drawn, with the keyboard in its first field. */
export function AnchoredPopover({ anchor, onClose, ...popover }: AnchoredPopoverProps) {
  const [opener] = useState(() => fieldLeftByMouse() ?? anchor)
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
      onOpenChange={(_open, { reason, event }) => {
        onClose()
        const isOwnButton = event.target instanceof Node && anchor.contains(event.target)
        if (reason === 'escape-key' || isOwnButton) opener.focus()
      }}
    />
  )
}
