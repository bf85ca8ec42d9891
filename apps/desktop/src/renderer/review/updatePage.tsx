import { MINUTE_MS } from '@varlo/backend/lib/durations'
import { Fragment } from 'react'
import type { LoginItemState, UpdateState } from '../../shared/updateSpec'
import { Heading } from '../components/Heading'
import type { IconName } from '../components/Icon'
import { IconButton } from '../components/IconButton'
import { Input } from '../components/Input'
import { Row } from '../components/Row'
import type { RestartActions } from '../components/updates/RestartActions'
import { UpdateReadyView } from '../components/updates/UpdateReady'
import { UpdatesView } from '../views/settings/Updates'
import { ANA, BEN } from './people'
import { doNothing, parameter, show } from './reviewPage'
import { SampleWindow } from './SampleWindow'

const READY = { phase: 'ready', next: '0.2.1' } as const
const STATES = new Map<unknown, Partial<UpdateState>>([
  ['call', { ...READY, inCall: true }],
  ['both', { ...READY, inCall: true }],
  ['downloading', { ...READY, phase: 'downloading', percent: 42 }],
  ['preparing', { ...READY, phase: 'preparing' }],
  ['failed', { phase: 'failed' }],
  ['signature', { phase: 'failed', failure: 'signature' }],
  ['channel', { phase: 'failed', failure: 'channel' }],
  ['idle', {}],
  ['test', { version: '0.2.1-test.1', channel: 'test' }],
  ['off', { phase: 'off', off: 'development' }],
  ['deb', { phase: 'off', off: 'linux-package' }],
])

const ASKED = parameter('state')
const STATE: UpdateState = {
  ...{ phase: 'idle', version: '0.2.0', channel: 'latest', off: null, inCall: false },
  checkedAt: Date.now() - 3 * MINUTE_MS,
  ...(STATES.get(ASKED) ?? READY),
}

const LOGIN = parameter('login')
const OPEN_AT_LOGIN: LoginItemState = { supported: true, on: LOGIN !== 'off', needsApproval: LOGIN === 'approval' }

const RESTART: RestartActions = {
  cost: async () => ({
    call: STATE.inCall ? { name: '#general', direct: false } : null,
    terminals: ASKED === 'terminals' || ASKED === 'both' ? 2 : 0,
  }),
  leaveCall: doNothing,
  restart: async () => false,
}

const PLACES: [heading: string, icon: IconName, names: string[]][] = [
  ['Roster', 'terminal', ['Claude Code', 'Codex']],
  ['Projects', 'folder', ['Tide Hopper', 'Website']],
  ['Channels', 'hash', ['general', 'tide-hopper']],
  ['Direct messages', 'user', [BEN.name, 'Hermes']],
]

show(
  <SampleWindow team={<Team />} rows={<Places />} foot={<Foot />}>
    <div className="settings">
      <nav aria-label="Settings sections">
        <h1>Settings</h1>
        <Row icon="eye">Privacy</Row>
        <Row icon="download" current>
          Updates
        </Row>
      </nav>
      <div className="settings-pane">
        <UpdatesView
          state={STATE}
          onCheck={async () => false}
          restart={RESTART}
          openAtLogin={LOGIN === 'none' ? undefined : OPEN_AT_LOGIN}
          onOpenAtLogin={doNothing}
        />
      </div>
    </div>
  </SampleWindow>,
)

function Team() {
  return (
    <button type="button" className="sidebar-team">
      Sample team
    </button>
  )
}

function Places() {
  return (
    <>
      <Input icon="search" placeholder="Search messages" aria-label="Search messages" />
      <Row icon="inbox">Inbox</Row>
      {PLACES.map(([heading, icon, names]) => (
        <Fragment key={heading}>
          <Heading>{heading}</Heading>
          {names.map((name) => (
            <Row key={name} icon={icon}>
              {name}
            </Row>
          ))}
        </Fragment>
      ))}
    </>
  )
}

function Foot() {
  return (
    <>
      <UpdateReadyView placement="sidebar" state={STATE} actions={RESTART} />
      <footer className="sidebar-footer">
        <span className="grow cut">{ANA.name}</span>
        <IconButton icon="gear" label="Settings" hintSide="top" pressed onClick={doNothing} />
      </footer>
    </>
  )
}
