import * as activity from './activity'
import * as agents from './agents'
import * as channels from './channels'
import * as invites from './invites'
import * as members from './members'
import * as messages from './messages'
import { gatherFunctions } from './model/call/catalogue'
import * as people from './people'
import * as teams from './teams'

/** Every function that can be called by name, in the order in which the catalogue lists their modules. */
export const REGISTRY = gatherFunctions({
  teams,
  members,
  channels,
  messages,
  agents,
  invites,
  people,
  activity,
})
