/*
 * Draws the panel around the shared browser and picks its body: setup instructions, the running
 * browser, the start form, or nothing while data is loading. The header stays the same throughout,
 * except that the size button appears only while a browser is starting or live. Data and actions
 * pass through unchanged to the chosen body.
 */
import { Cmd } from '../../components/Cmd'
import { classes } from '../../components/classes'
import { onFirstClick } from '../../components/doubleClick'
import { Icon } from '../../components/Icon'
import { IconButton } from '../../components/IconButton'
import { NO_CAPTURE } from '../../lib/reports/analytics'
import { setKeyCommand } from './browserWords'
import { LiveBrowser } from './LiveBrowser'
import type { BrowserSize, PanelProps } from './panelData'
import { StartBrowser } from './StartBrowser'
import './browser.css'

/**
 * While focus is inside an iframe, the outer document reports the iframe element as active, so
 * this selector covers typing in the page as well as in the panel's own inputs.
 */
const TYPED_IN = '.browser-panel :is(iframe, input)'

export interface PanelFrameProps {
  size: BrowserSize
  onToggleSize: () => void
  onClose: () => void
}

export function BrowserPanel({ data, actions, size, onToggleSize, onClose }: PanelProps & PanelFrameProps) {
  const { browser } = data
  // Any other status counts as no running browser, just like null and undefined.
  const going = browser?.status === 'starting' || browser?.status === 'live' ? browser : undefined
  const isFull = size === 'full'

  function body() {
    // The order matters: a team without a key sees the instructions whatever the list holds.
    if (!data.configured) return <NotConfigured envVar={data.envVar} isAdmin={data.isAdmin} />
    // The key gives each browser fresh local state, so an open "End for everyone?" question
    // doesn't carry over to the next one.
    if (going) return <LiveBrowser key={going.browserId} data={data} browser={going} actions={actions} />
    // undefined means still loading and renders nothing. null, or a browser that is no longer
    // going, brings the start form.
    return browser !== undefined && <StartBrowser data={data} actions={actions} />
  }

  return (
    <section className={classes('browser-panel', NO_CAPTURE)} aria-label="Shared browser" data-size={size}>
      <header>
        <Icon name="browser" size={16} className="hush" />
        <h2 className="grow cut">Shared browser</h2>
        {going && (
          <IconButton
            small
            icon={isFull ? 'shrink' : 'expand'}
            label={isFull ? 'Back to chat' : 'Full size'}
            // Whoever types in the page goes on there: a space would lead back to the chat, and the rest into it.
            onMouseDown={(event) => document.activeElement?.matches(TYPED_IN) && event.preventDefault()}
            onClick={onFirstClick(onToggleSize)}
          />
        )}
        <IconButton small icon="close" label="Close browser" onClick={onClose} />
      </header>
      {body()}
    </section>
  )
}

/**
 * Admins are told to add the key and others to ask an admin, but both see the command.
 */
function NotConfigured({ envVar, isAdmin }: { envVar: string; isAdmin: boolean }) {
  return (
    <div className="browser-body" data-kind="form">
      <div>
        <h3>Shared browsers aren't set up</h3>
        <p className="soft">
          {isAdmin
            ? "Add your Hyperbeam API key to this team's Convex environment."
            : "Ask an admin to add a Hyperbeam API key to this team's Convex environment."}
        </p>
      </div>
      <p>
        <Cmd>{setKeyCommand(envVar)}</Cmd>
      </p>
      <p className="help">Hyperbeam's free tier includes 10,000 participant-minutes per month.</p>
    </div>
  )
}
