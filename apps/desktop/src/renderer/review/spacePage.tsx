import type { Id } from '@varlo/backend/dataModel'
import type { Access, SpaceAction } from '@varlo/protocol'
import type { SharedSpace, SpaceActionRow } from '../lib/room/records'
import { SpaceScreen } from '../views/space/SpaceScreen'
import type { SpaceControls } from '../views/space/screenInputs'
import type { Stage } from '../views/space/spaceStage'
import { ANA, anasAgent, BEN } from './people'
import { doNothing, parameter, show } from './reviewPage'
import '../views/shell/shell.css'

const NOW = Date.UTC(2026, 10, 2, 19, 24)
const MACHINE = 'studio-mac'
const PLAYTESTER = anasAgent('Playtester', { body: 'scribe', color: '#9db0d8' })

const AS = parameter('as') ?? 'ana'
const ME = AS === 'ana' ? ANA : BEN
const DRIVER = AS === 'ben-driving' ? BEN : ANA
const STAGE = stageNamed(parameter('stage'))

const SPACE: SharedSpace = {
  spaceId: 'playtest' as Id<'spaces'>,
  runId: 'none' as Id<'runs'>,
  ...{ name: 'Playtest', spaceRef: 'local:playtest', os: 'linux', kind: 'container' },
  status: STAGE.kind === 'ended' ? 'ended' : 'live',
  power: STAGE.kind === 'stopped' ? 'stopped' : 'running',
  access: (parameter('access') ?? 'drive') as Access,
  loweredFrom: parameter('lowered') ? 'open' : undefined,
  machine: { machineId: MACHINE as Id<'machines'>, name: MACHINE, mostOpenAccess: 'drive' },
  sharedBy: ANA,
  driver: DRIVER,
  watching: [ANA, BEN],
}

const REQUEST = { requestId: 'request' as Id<'wheelRequests'>, from: BEN, at: NOW }
const SUGGESTION = {
  suggestionId: 'suggestion' as Id<'suggestions'>,
  from: BEN,
  text: 'Open the game from the dock, then try the second level',
  at: NOW,
}

const ACTIONS = [
  taken(20, { kind: 'key', keys: ['ctrl', 's'] }),
  taken(40, { kind: 'type', text: 'level-2' }),
  taken(60, { kind: 'click', x: 412, y: 180, screenshotId: 'shot-1' }, 'not_driver'),
  taken(80, { kind: 'screenshot' }),
]

const CONTROLS: SpaceControls = {
  ...{ back: doNothing, retry: doNothing, stopSharing: doNothing, answerSuggestion: doNothing },
  ...{ takeWheel: doNothing, requestWheel: doNothing, passWheel: doNothing, answerWheel: doNothing },
  suggest: async () => true,
  setAccess: (access) => Object.assign(document.body.dataset, { lastAction: `setAccess:${access}` }),
}

show(
  <main className="main">
    <SpaceScreen
      space={SPACE}
      me={ME.memberId}
      members={[ANA, BEN, PLAYTESTER]}
      ownsMachine={ME === ANA}
      isOffline={false}
      stage={STAGE}
      requests={ME === ANA ? [REQUEST] : []}
      suggestions={[SUGGESTION]}
      actions={ACTIONS}
      on={CONTROLS}
    />
  </main>,
)

function stageNamed(kind: string | undefined): Stage {
  switch (kind) {
    case 'opening':
      return { kind, note: 'Control moved. Reopening the Space…' }
    case 'unreachable':
      return { kind, machine: MACHINE }
    case 'ended':
      return { kind }
    case 'stopped':
      return { kind, power: 'stopped', machine: MACHINE }
    default:
      return { kind: 'ready', frameUrl: new URL('space-sample.html', location.href).href, interactive: ME === DRIVER }
  }
}

function taken(secondsAgo: number, action: SpaceAction, error?: string): SpaceActionRow {
  const actionId = String(secondsAgo) as SpaceActionRow['actionId']
  return { actionId, by: PLAYTESTER, action, status: error ? 'failed' : 'done', error, at: NOW - secondsAgo * 1000 }
}
