/*
 * Lays out a browser that is starting or live: who drives and who watches, the logins in use, the
 * stage, the address row, requests, and the controls for access, wheel and ending. What a member
 * sees depends on separate roles that may fall on different people: the driver, the starter, and
 * the admin. These are worked out by comparing member ids with me, and the children get the
 * results or the same data. Buttons call the actions passed in, and the outcome comes back as new
 * data.
 */
import { mayChange } from '@varlo/backend/lib/sharedBrowsers'
import { useState } from 'react'
import { Button } from '../../components/Button'
import { Chip } from '../../components/Chip'
import { WheelControls } from '../../components/control/WheelControls'
import { Icon } from '../../components/Icon'
import { ACCESS_ICON, accessLine } from '../../components/work/accessSentences'
import { DriverPill } from '../../components/work/DriverPill'
import { Watching } from '../../components/work/Watching'
import { ACCESS_META, accessRank } from '../../lib/words/format'
import { AccessSeg } from './AccessSeg'
import { ControlRequests, SuggestedUrls, UrlRow } from './BrowserAsks'
import { StageNote } from './BrowserFrame'
import { hasFailed } from './browserWords'
import type { PanelProps, SharedBrowser } from './panelData'
import { LiveLogins } from './SavedLogins'
import { StageStatus } from './StageStatus'

/**
 * The browser comes separately from data because the panel has already ruled out null and
 * undefined, so nothing below has to check again.
 */
type LiveProps = PanelProps & { browser: SharedBrowser }

export function LiveBrowser({ data, browser, actions }: LiveProps) {
  const { me, isAdmin, connection } = data
  const { driver, access, savedLogin } = browser
  const isDriver = driver.memberId === me
  const isStarting = browser.status === 'starting'
  // Starting wins over a lost connection. A note takes the stage's place, which unmounts the frame
  // until the note is gone; otherwise the value is false and the stage shows.
  const note = isStarting ? 'Starting browser…' : hasFailed(connection) && 'Connection lost.'
  // With no saved login attached, the id looked for is undefined, so no row is found. data-driving
  // falls back to undefined instead of false, because React would write a false data attribute out
  // as text and a selector on its presence would still match.
  return (
    <div className="browser-body" data-kind="live">
      <div className="browser-row">
        <DriverPill label="Driver" driver={driver} me={me} />
        <span className="grow" />
        <Presence data={data} browser={browser} />
      </div>
      <LiveLogins
        {...{ savedLogin, me, isAdmin, actions }}
        row={data.savedLogins.find(({ savedLoginId }) => savedLoginId === savedLogin?.savedLoginId)}
      />
      <div className="browser-stage" data-driving={(isDriver && !note) || undefined}>
        {note ? <StageNote>{note}</StageNote> : data.stage}
      </div>
      {!isStarting && <StageStatus {...{ data, actions, isDriver }} driverName={driver.name} />}
      <UrlRow {...{ isDriver, access }} disabled={isStarting} onOpen={actions.openUrl} onSuggest={actions.suggestUrl} />
      {isDriver && <ControlRequests data={data} actions={actions} />}
      <SuggestedUrls {...{ data, actions, isDriver }} />
      <Controls {...{ data, browser, actions }} />
      <p className="help">
        {accessLine(access, 'browser', { me: isDriver, name: driver.name })} It ends after {browser.idleMinutes} minutes
        without input.
      </p>
    </div>
  )
}

/**
 * Shows the watchers once the browser is past starting and the connection is neither lost nor
 * being made; until then one line tells which of these it is.
 */
function Presence({ data: { connection, me }, browser }: Omit<LiveProps, 'actions'>) {
  const isLost = hasFailed(connection)
  // No connection data counts as nothing to report here, so a live browser then shows its
  // watchers.
  if (!isLost && browser.status !== 'starting' && !['connecting', 'reconnecting'].includes(connection?.state ?? '')) {
    return <Watching watching={browser.watching} me={me} driverId={browser.driver.memberId} />
  }
  return (
    <span className={`browser-row small ${isLost ? 'bad' : 'hush'}`}>
      <Icon name={isLost ? 'alert' : 'working'} />
      {isLost ? 'Connection lost' : 'Connecting…'}
    </span>
  )
}

function Controls({ data, browser, actions }: LiveProps) {
  const { me, isAdmin } = data
  const { access, loweredFrom, startedBy, driver } = browser
  const isStarter = startedBy.memberId === me
  // The browser's own savedLogin doesn't say who saved it, which mayChange needs, so the row comes
  // from the channel's list.
  const logins = data.savedLogins.find(({ savedLoginId }) => savedLoginId === browser.savedLogin?.savedLoginId)
  // The starter and the driver may end it. For others, a matching logins row hands the decision to
  // mayChange, and being admin is enough by itself only when there is no such row.
  const mayEnd = isStarter || driver.memberId === me || (logins ? mayChange(logins, me, isAdmin) : isAdmin)
  // The starter may pick any level that the team's limit leaves open. An admin who didn't start
  // the browser may keep or lower the current level but not raise it. Everyone else sees the level
  // as a chip.
  return (
    <div className="browser-row" data-wraps>
      <span className="hush">Teammates can</span>
      {isStarter || isAdmin ? (
        <AccessSeg
          value={access}
          limit={data.mostOpenAccess}
          canChange={(level) => isStarter || accessRank(level) <= accessRank(access)}
          disabled={browser.status === 'starting'}
          onChange={actions.setAccess}
        />
      ) : (
        <Chip icon={ACCESS_ICON[access]} title={`Access set by ${startedBy.name}.`}>
          {ACCESS_META[access].label}
        </Chip>
      )}
      {loweredFrom && (
        <Chip amber>
          {ACCESS_META[access].label}, was {ACCESS_META[loweredFrom].label}
        </Chip>
      )}
      <div className="browser-row browser-acts">
        {browser.status === 'live' && (
          <WheelControls
            wheel={{
              access,
              driverId: driver.memberId,
              // True for the starter alone, whether or not they drive at the moment.
              mayDriveBelowDrive: (memberId) => memberId === startedBy.memberId,
            }}
            me={me}
            members={data.members}
            requests={data.wheelRequests}
            onTake={actions.takeWheel}
            onAsk={actions.requestWheel}
            onPass={actions.passWheel}
          />
        )}
        {mayEnd && (
          <div className="browser-row">
            <EndControl onEnd={actions.end} />
          </div>
        )}
      </div>
    </div>
  )
}

/**
 * Ending takes two steps because it closes the browser for the whole channel. The question stays
 * open after the click and goes away with the browser, so it can be answered again if the browser
 * is still there.
 */
function EndControl({ onEnd }: { onEnd: () => unknown }) {
  const [isAsking, setAsking] = useState(false)
  if (!isAsking) {
    return (
      <Button variant="danger" icon="stop" data-focus-heir onClick={() => setAsking(true)}>
        End
      </Button>
    )
  }
  // Focus lands on Cancel, so pressing Enter or Space right after opening the question backs out
  // instead of ending the browser.
  return (
    <fieldset className="browser-row" aria-label="End this browser for everyone?">
      End for everyone?
      <Button variant="destroy" icon="stop" onClick={() => onEnd()}>
        End browser
      </Button>
      <Button variant="quiet" autoFocus onClick={() => setAsking(false)}>
        Cancel
      </Button>
    </fieldset>
  )
}
