import { useState } from 'react'
import { Tag } from '../components/Chip'
import { MemberFace } from '../components/Faces'
import { Row } from '../components/Row'
import { TitleRow } from '../components/TitleRow'
import { BrowserPanel } from '../views/browser/BrowserPanel'
import type { BrowserPanelActions, BrowserSize } from '../views/browser/panelData'
import { BrowserToggle } from '../views/channel/header/BrowserButton'
import { BrowserSettingsView } from '../views/settings/Browsers'
import { HERMES, panelFor } from './browserSamples'
import { ANA, BEN } from './people'
import { doNothing, parameter, show } from './reviewPage'
import { SampleWindow } from './SampleWindow'
import '../views/channel/channel.css'
import '../views/channel/header/header.css'

const STATE = parameter('state') ?? 'driver'
const TEAM = <p className="sidebar-team">Dalvi Orrent</p>
const ACTIONS = new Proxy({} as BrowserPanelActions, { get: () => doNothing })

const MESSAGES = [
  { author: ANA, text: "I've opened a browser on the staging build. Come and look at level 3." },
  { author: BEN, text: 'Can I take control? I want to try the jump by the anchor.' },
  {
    author: HERMES,
    text: 'I opened the change from pull request 42 in the browser: the tide gate now closes at 1:30.',
  },
]

const SETTINGS = {
  ...({ configured: true, envVar: 'HYPERBEAM_API_KEY', mostOpenAccess: 'open' } as const),
  ...{ maxLive: 2, idleMinutes: 10, longestMinutes: 120, live: 1, minutesThisMonth: 312 },
  limits: { maxLive: { min: 1, max: 10 }, idleMinutes: { min: 1, max: 60 }, longestMinutes: { min: 10, max: 480 } },
}

show(STATE === 'settings' ? <SettingsScreen /> : <ChannelScreen />)

function SettingsScreen() {
  return (
    <SampleWindow team={TEAM}>
      <TitleRow ruled title="Settings" />
      <div className="settings-pane">
        <BrowserSettingsView settings={SETTINGS} isAdmin onSave={doNothing} />
      </div>
    </SampleWindow>
  )
}

function ChannelScreen() {
  const [size, setSize] = useState<BrowserSize>(STATE === 'watcher' ? 'full' : 'side')
  const data = panelFor(STATE)
  const rows = (
    <>
      <Row icon="inbox">Inbox</Row>
      <Row icon="hash">general</Row>
      <Row icon="hash" current>
        tide-hopper
      </Row>
    </>
  )
  return (
    <SampleWindow team={TEAM} rows={rows}>
      <div className="channel">
        <div className="channel-column" hidden={size === 'full'}>
          <TitleRow ruled icon="hash" title="tide-hopper">
            <BrowserToggle isLit={Boolean(data.browser)} open onToggle={doNothing} />
          </TitleRow>
          {MESSAGES.map(({ author, text }) => (
            <article key={author.memberId} className="review-message">
              <MemberFace member={author} members={data.members} size={28} />
              <p>
                <b>{author.name}</b> {author.addedBy && <Tag>Agent, added by {author.addedBy.name}</Tag>}
              </p>
              <p>{text}</p>
            </article>
          ))}
        </div>
        <BrowserPanel
          data={data}
          actions={ACTIONS}
          size={size}
          onToggleSize={() => setSize(size === 'full' ? 'side' : 'full')}
          onClose={doNothing}
        />
      </div>
    </SampleWindow>
  )
}
