/*
 * Builds the settings page for the command line: what is set up on this computer, and which
 * computers are signed in to the account. `ThisComputer` fetches the bridge status and agent setup
 * once and hands them to its rows, which share progress and errors that way. `SignIns` lists the
 * account's sign-ins and passes one clock to each row.
 */
import { api } from '@varlo/backend/api'
import { useQuery } from 'convex/react'
import { SKILL_TARGETS } from '../../../../shared/commandsSpec'
import { Cmd } from '../../../components/Cmd'
import { Empty } from '../../../components/Empty'
import { useAgentSetup } from '../../../lib/app/agentSetup'
import { useBridgeCli } from '../../../lib/app/bridgeCli'
import { varloProgram } from '../../../lib/app/varloProgram'
import { useNow } from '../../../lib/react/useNow'
import { isRoomHere } from '../../../lib/room/room'
import { useSoftAccountQuery } from '../../../lib/session'
import { MINUTE } from '../../../lib/words/format'
import { Command } from '../pieces/Command'
import { Setting } from '../pieces/Setting'
import { SettingsPage } from '../pieces/SettingsPage'
import { StatusList } from '../pieces/StatusRow'
import { McpRow, SkillRow } from './AgentRows'
import { ToolsRow } from './BridgeCliRow'
import { SignInRow } from './SignInRow'

/** It works without a team. */
export function CommandLine() {
  return (
    <SettingsPage title="Command line">
      <ThisComputer />
      <SignIns />
    </SettingsPage>
  )
}

/**
 * Disappears when neither the commands nor the agent setup have anything to show. The skill and
 * MCP rows also drop out by themselves while the setup is absent.
 */
function ThisComputer() {
  const cli = useBridgeCli()
  const agents = useAgentSetup()
  // The account is needed just for the email in the sign-in command, which is shown only if
  // `isRoomHere` holds; otherwise the query is skipped.
  const me = useSoftAccountQuery(api.people.me, isRoomHere ? {} : 'skip')
  if (!cli.isShown && !agents.setup) return null
  // The platform may come from either source, whichever is there. While the account is loading,
  // the sign-in command already holds its place, pending and with "…" for the email. An account
  // that turns out to have no email switches to the general instructions. A null status doesn't
  // keep the command pending; an undefined one does.
  return (
    <Setting label={(cli.status ?? agents.setup)?.platform === 'darwin' ? 'On this Mac' : 'On this computer'}>
      {isRoomHere && (!me || me.email) ? (
        <>
          <p className="help">To act as you in a terminal, and for the agents in it, sign in there:</p>
          <Command
            pending={cli.status === undefined || !me}
            label="Command that signs in"
            text={`${varloProgram(cli.status)} login --email ${me?.email ?? '…'}`}
          />
        </>
      ) : (
        <p className="help">
          Add <Cmd>varlo</Cmd> and <Cmd>varlo-mcp</Cmd> to PATH, then run <Cmd>varlo login</Cmd>.
        </p>
      )}
      <StatusList aria-label="varlo on this computer">
        {cli.isShown && <ToolsRow cli={cli} />}
        {SKILL_TARGETS.map((target) => (
          <SkillRow key={target} target={target} agents={agents} />
        ))}
        <McpRow agents={agents} />
      </StatusList>
    </Setting>
  )
}

/**
 * Undefined means loading and an empty list means no sign-ins, so the three blocks exclude each
 * other. The hint to run the login is left out where `isRoomHere` holds, since the section above
 * deals with signing in there.
 */
function SignIns() {
  const signIns = useQuery(api.people.signIns, {})
  const now = useNow(MINUTE)
  return (
    <Setting label="Signed-in computers">
      <p className="help">
        Computers signed in with <Cmd>varlo login</Cmd> can act as you across your teams.
      </p>
      {!signIns && <p className="help">Loading…</p>}
      {signIns?.length === 0 && (
        <Empty>
          No signed-in computers.{' '}
          {!isRoomHere && (
            <>
              Run <Cmd>varlo login</Cmd> in a terminal.
            </>
          )}
        </Empty>
      )}
      {signIns && signIns.length > 0 && (
        <StatusList aria-label="Signed-in computers">
          {signIns.map((signIn) => (
            <SignInRow key={signIn.signInId} signIn={signIn} now={now} />
          ))}
        </StatusList>
      )}
    </Setting>
  )
}
