import { defineSchema } from 'convex/server'
import { a2aTables } from './model/a2a/tables'
import { activityTables } from './model/activity/tables'
import { agentsTables } from './model/agents/tables'
import { bridgeTables } from './model/bridge/tables'
import { browsersTables } from './model/browsers/tables'
import { callsTables } from './model/calls/tables'
import { canvasTables } from './model/canvas/tables'
import { channelsTables } from './model/channels/tables'
import { cloudMachinesTables } from './model/cloudMachines/tables'
import { commentsTables } from './model/comments/tables'
import { connectorsTables } from './model/connectors/tables'
import { filesTables } from './model/files/tables'
import { githubTables } from './model/github/tables'
import { httpTables } from './model/http/tables'
import { inboxTables } from './model/inbox/tables'
import { invitesTables } from './model/invites/tables'
import { joinedTables } from './model/joined/tables'
import { machinesTables } from './model/machines/tables'
import { membersTables } from './model/members/tables'
import { messagesTables } from './model/messages/tables'
import { pairsTables } from './model/pairs/tables'
import { peopleTables } from './model/people/tables'
import { profilesTables } from './model/profiles/tables'
import { projectsTables } from './model/projects/tables'
import { runsTables } from './model/runs/tables'
import { savedLoginsTables } from './model/savedLogins/tables'
import { spacesTables } from './model/spaces/tables'
import { surfacesTables } from './model/surfaces/tables'
import { tasksTables } from './model/tasks/tables'
import { teamsTables } from './model/teams/tables'
import { terminalsTables } from './model/terminals/tables'
import { threadsTables } from './model/threads/tables'
import { vudTables } from './model/vud/tables'
import { webhooksTables } from './model/webhooks/tables'

export default defineSchema({
  ...peopleTables,
  ...teamsTables,
  ...membersTables,
  ...invitesTables,
  ...activityTables,
  ...channelsTables,
  ...messagesTables,
  ...callsTables,
  ...browsersTables,
  ...savedLoginsTables,
  ...pairsTables,
  ...machinesTables,
  ...bridgeTables,
  ...surfacesTables,
  ...terminalsTables,
  ...threadsTables,
  ...vudTables,
  ...spacesTables,
  ...profilesTables,
  ...cloudMachinesTables,
  ...githubTables,
  ...runsTables,
  ...projectsTables,
  ...filesTables,
  ...canvasTables,
  ...commentsTables,
  ...tasksTables,
  ...inboxTables,
  ...httpTables,
  ...agentsTables,
  ...connectorsTables,
  ...webhooksTables,
  ...a2aTables,
  ...joinedTables,
})
