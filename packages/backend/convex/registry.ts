import * as a2a from './a2a'
import * as activity from './activity'
import * as agents from './agents'
import * as browsers from './browsers'
import * as calls from './calls'
import * as canvas from './canvas'
import * as channels from './channels'
import * as cloudMachines from './cloudMachines'
import * as comments from './comments'
import * as connectors from './connectors'
import * as files from './files'
import * as github from './github'
import * as inbox from './inbox'
import * as invites from './invites'
import * as joined from './joined'
import * as machines from './machines'
import * as members from './members'
import * as messages from './messages'
import { gatherFunctions } from './model/functions/catalogue'
import * as pairs from './pairs'
import * as people from './people'
import * as profiles from './profiles'
import * as projects from './projects'
import * as runs from './runs'
import * as savedLogins from './savedLogins'
import * as spaces from './spaces'
import * as tasks from './tasks'
import * as teams from './teams'
import * as terminals from './terminals'
import * as threads from './threads'
import * as vud from './vud'
import * as webhooks from './webhooks'

/** Every function that can be called by name, in the order in which the catalogue lists their modules. */
export const REGISTRY = gatherFunctions({
  teams,
  members,
  channels,
  messages,
  calls,
  browsers,
  savedLogins,
  inbox,
  projects,
  tasks,
  files,
  canvas,
  comments,
  runs,
  terminals,
  threads,
  vud,
  spaces,
  machines,
  cloudMachines,
  profiles,
  github,
  agents,
  connectors,
  webhooks,
  a2a,
  pairs,
  joined,
  invites,
  people,
  activity,
})
