import { api } from '@varlo/backend/api'
import { Button } from '../../../components/Button'
import { Tip } from '../../../components/Tip'
import type { ChannelId } from '../../../lib/room/records'
import { useSoftZozuQuery } from '../../../lib/session'

interface Toggle {
  open: boolean
  onToggle: () => void
}

export function BrowserButton({ channelId, ...toggle }: Toggle & { channelId: ChannelId }) {
  return <BrowserToggle {...toggle} isLit={Boolean(useSoftZozuQuery(api.browsers.list, { channelId })?.length)} />
}

export function BrowserToggle({ isLit, open, onToggle }: Toggle & { isLit: boolean }) {
  const label = isLit ? 'Shared browser, live' : 'Shared browser'
  return (
    <Tip label={label}>
      <Button
        className="browser-button"
        variant="quiet"
        icon="browser"
        aria-label={label}
        aria-pressed={open}
        data-lit={isLit || undefined}
        onClick={onToggle}
      >
        Browser
      </Button>
    </Tip>
  )
}
