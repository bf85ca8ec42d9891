import type { Id } from '@varlo/backend/dataModel'
import type { CloudMachine } from '@varlo/backend/lib/cloudRules'
import { MINUTE_MS } from '@varlo/backend/lib/durations'
import type { CloudSettings } from '../lib/room/records'
import { CloudMachineDialogView } from '../views/settings/cloud/CloudMachineDialog'
import { CloudMachineView } from '../views/settings/cloud/CloudMachineSection'
import { StuckDeletesView } from '../views/settings/cloud/StuckDeletes'
import { doNothing, parameter, show } from './reviewPage'
import '../views/settings/settings.css'

const NOW = Date.now()
const inMinutes = (minutes: number) => NOW + minutes * MINUTE_MS
const MACHINE = { machineId: 'k179b1tg' as Id<'machines'>, name: 'team-linux' }
const ACTIONS = { start: doNothing, stop: doNothing, remove: doNothing }

const STOP_ERROR =
  "Couldn't stop the box at the provider after 6 tries, so it may still cost money. The room keeps trying every 5 minutes. Vercel answered 503: unavailable"
const BRIDGE_ERROR =
  "The cloud machine started, but its bridge didn't come back within 5 minutes. Its boot log is ~/.varlo-zozu/boot.log on the machine."

const RUNNING: CloudMachine = {
  state: 'running',
  provider: 'vercel',
  region: 'iad1',
  vcpus: 2,
  idleMinutes: 15,
  resourceName: 'varlo-k179b1tg',
  stateChangedAt: inMinutes(-20),
  stopFailed: false,
  startsAfterStop: false,
  wakeReason: 'work',
  runningSince: inMinutes(-20),
  stopsIdleAt: inMinutes(11),
  sessionEndsAt: inMinutes(40),
}
const NOT_IDLE = { ...RUNNING, stopsIdleAt: undefined }

const SAMPLES: CloudMachine[] = [
  RUNNING,
  { ...NOT_IDLE, state: 'stopped', stopReason: 'idle', stoppedAt: inMinutes(-120), runningSince: undefined },
  { ...NOT_IDLE, state: 'starting' },
  { ...NOT_IDLE, state: 'failed', stopReason: 'bridge_missing', lastError: BRIDGE_ERROR },
  { ...NOT_IDLE, state: 'failed', stopReason: 'idle', stopFailed: true, lastError: STOP_ERROR },
]

const SETTINGS: CloudSettings = {
  configured: false,
  missing: ['VERCEL_TOKEN', 'VERCEL_PROJECT_ID'],
  region: 'iad1',
  vcpuChoices: [1, 2, 4, 8],
  idleMinutes: 15,
  deleting: [],
  notStopped: [],
}

show(
  parameter('state') === 'add' ? (
    <CloudMachineDialogView settings={SETTINGS} create={doNothing} onClose={doNothing} />
  ) : (
    <Machines />
  ),
)

function Machines() {
  const notStopped = [{ ...MACHINE, since: inMinutes(-7), attempts: 6, lastError: STOP_ERROR }]
  return (
    <main className="review-grid">
      <StuckDeletesView settings={{ deleting: [], notStopped }} now={NOW} retry={doNothing} stopNow={doNothing} />
      {SAMPLES.map((cloud, index) => (
        <div key={index} className="review-panel">
          <CloudMachineView
            machine={{ ...MACHINE, liveTerminals: cloud.state === 'starting' ? 1 : 0 }}
            cloud={cloud}
            isAdmin
            now={NOW}
            actions={ACTIONS}
          />
        </div>
      ))}
    </main>
  )
}
