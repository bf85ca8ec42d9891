import type { Id } from '@varlo/backend/dataModel'
import { DAY_MS, HOUR_MS, MINUTE_MS } from '@varlo/backend/lib/durations'
import type { BrowserPanelData, SavedLogin, SharedBrowser } from '../views/browser/panelData'
import { ANA, anasAgent, BEN, CLEO } from './people'

const NOW = Date.now()
const SITE = 'https://staging.tide-hopper.example'

export const HERMES = anasAgent('Hermes', { body: 'hermes', color: 'coral' })

const STAGING = login('staging admin', { keep: '7d', expiresAt: NOW + 6 * DAY_MS, savedBy: ANA })
const OTHER_LOGINS = [
  login('app store console', { keep: 'forever', savedBy: HERMES }),
  login('analytics read-only', {
    keep: '1d',
    savedBy: CLEO,
    status: 'forgotten',
    forgottenAt: NOW - DAY_MS,
    forgetReason: 'expired',
  }),
]

const LIVE: SharedBrowser = {
  browserId: 'browser' as Id<'browsers'>,
  channelId: 'tide-hopper' as Id<'channels'>,
  status: 'live',
  access: 'drive',
  savedLogin: STAGING,
  startedBy: ANA,
  driver: ANA,
  watching: [ANA, BEN, HERMES],
  idleMinutes: 10,
  longestMinutes: 120,
  ...{ loweredFrom: undefined, endReason: undefined, endedBy: undefined, failReason: undefined },
}

const PANEL: BrowserPanelData = {
  channelName: 'tide-hopper',
  configured: true,
  envVar: 'HYPERBEAM_API_KEY',
  idleMinutes: 10,
  mostOpenAccess: 'open',
  browser: LIVE,
  ended: undefined,
  suggestions: [],
  wheelRequests: [],
  me: ANA.memberId,
  isAdmin: true,
  members: [ANA, BEN, CLEO, HERMES],
  stage: <SampleSite />,
  connection: { state: 'playing' },
  savedLogins: [{ ...STAGING, inUse: true, lastUsedAt: NOW - 9 * MINUTE_MS }, ...OTHER_LOGINS],
  volume: { level: 1, muted: false },
}

export function panelFor(state: string): BrowserPanelData {
  const suggestionId = 'suggestion' as Id<'suggestions'>
  switch (state) {
    case 'driver':
      return {
        ...PANEL,
        wheelRequests: [{ requestId: 'request' as Id<'wheelRequests'>, from: BEN }],
        suggestions: [{ suggestionId, from: CLEO, url: 'https://github.com/dalvi/tide-hopper/pull/42' }],
      }
    case 'watcher':
      return {
        ...PANEL,
        me: BEN.memberId,
        isAdmin: false,
        browser: { ...LIVE, access: 'suggest', savedLogin: undefined },
        suggestions: [{ suggestionId, from: BEN, url: `${SITE}/levels/4` }],
      }
    case 'start':
      return {
        ...PANEL,
        browser: null,
        ended: { ...LIVE, status: 'ended', endReason: 'idle' },
        savedLogins: [{ ...STAGING, lastUsedAt: NOW - 3 * HOUR_MS }, ...OTHER_LOGINS],
      }
    default:
      return { ...PANEL, configured: false, browser: null }
  }
}

function login(name: string, fields: Partial<SavedLogin>): SavedLogin {
  const usual = { status: 'kept', inUse: false, lastUsedAt: NOW - 2 * DAY_MS }
  return { savedLoginId: name, name, ...usual, ...fields } as SavedLogin
}

function SampleSite() {
  return (
    <div className="review-site">
      <p className="mono">{SITE}/levels/3</p>
      <h3>Level 3: The kelp maze</h3>
      <p>Tide Hopper staging, build 0.4.2</p>
      <p>Hop from frond to frond and gather the pearls before the tide gate closes.</p>
      <table>
        <tbody>
          {Object.entries({
            'Tile map': '48 × 32, loaded in 140 ms',
            Pearls: '3 placed, 1 behind the anchor',
            'Tide gate': 'Closes at 1:30',
          }).map(([name, fact]) => (
            <tr key={name}>
              <th scope="row">{name}</th>
              <td>{fact}</td>
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  )
}
