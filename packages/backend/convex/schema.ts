import { defineSchema } from 'convex/server'
import { activityTables } from './model/activity/tables'
import { agentsTables } from './model/agents/tables'
import { channelsTables } from './model/channels/tables'
import { httpTables } from './model/http/tables'
import { invitesTables } from './model/invites/tables'
import { joinedTables } from './model/joined/tables'
import { membersTables } from './model/members/tables'
import { messagesTables } from './model/messages/tables'
import { pairsTables } from './model/pairs/tables'
import { peopleTables } from './model/people/tables'
import { teamsTables } from './model/teams/tables'

export default defineSchema({
  ...peopleTables,
  ...teamsTables,
  ...membersTables,
  ...invitesTables,
  ...activityTables,
  ...channelsTables,
  ...messagesTables,
  ...pairsTables,
  ...httpTables,
  ...agentsTables,
  ...joinedTables,
})
