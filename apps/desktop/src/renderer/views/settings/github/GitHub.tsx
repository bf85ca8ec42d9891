import { api } from '@varlo/backend/api'
import { SEEN_OF_PULL_REQUESTS } from '@varlo/backend/lib/pullRequestWords'
import { useState } from 'react'
import { Button } from '../../../components/Button'
import { Cmd } from '../../../components/Cmd'
import { Empty } from '../../../components/Empty'
import { Notice } from '../../../components/Notice'
import { useNow } from '../../../lib/react/useNow'
import type { GitHubAccount, GitHubAccounts, GitHubConnect } from '../../../lib/room/records'
import { useAct, useZozuQuery } from '../../../lib/session'
import { Setting } from '../pieces/Setting'
import { SettingsPage } from '../pieces/SettingsPage'
import { StatusList, StatusRow } from '../pieces/StatusRow'
import { AccountRow } from './AccountRow'
import { FinishConnecting } from './FinishConnecting'
import { yoursHint } from './githubWords'

export function GitHub() {
  const data = useZozuQuery(api.github.accounts, {})
  const connects = useZozuQuery(api.github.connects, {}) ?? []
  const connect = useAct(api.github.connect)
  const [isWaiting, setWaiting] = useState(false)
  if (isWaiting && connects.length > 0) setWaiting(false)

  async function goToGitHub() {
    const answer = await connect({})
    if (!answer) return
    window.open(answer.url, '_blank', 'noopener,noreferrer')
    setWaiting(true)
  }

  return data && <GitHubView data={data} connects={connects} waiting={isWaiting} onConnect={goToGitHub} />
}

interface GitHubViewProps {
  data: GitHubAccounts
  connects: GitHubConnect[]
  waiting: boolean
  onConnect: () => unknown
}

export function GitHubView({ data, connects, waiting, onConnect }: GitHubViewProps) {
  const { accounts, configured, canConnect, canConnectOrganizations: isAdmin } = data
  // A connect that came back after the last tick would else seem to last 31 minutes.
  const now = Math.max(useNow(15_000), Date.now())
  const live = connects.filter(({ expiresAt }) => expiresAt > now)
  const isAnother = !isAdmin && accounts.some(({ mine }) => mine)
  const intro = isAdmin
    ? `Connected organizations and personal accounts appear in everyone's repo pickers. The whole team sees their repo names, and ${SEEN_OF_PULL_REQUESTS}.`
    : `Repos from your connected account appear in everyone's repo pickers. The whole team sees their names, and ${SEEN_OF_PULL_REQUESTS}.`
  const button = canConnect && configured && (
    <Button icon="plus" variant={isAnother || live.length > 0 ? 'plain' : 'primary'} onClick={onConnect}>
      {isAnother ? 'Connect another account' : 'Connect GitHub'}
    </Button>
  )
  return (
    <SettingsPage title="GitHub" intro={intro} actions={button}>
      {!configured && (
        <Notice tone="waiting">
          GitHub isn't configured. Run <Cmd>packages/backend/scripts/github-app</Cmd> to set it up.
        </Notice>
      )}
      {waiting && live.length === 0 && (
        <Notice role="status">Finish picking an account and repos on GitHub, then confirm here.</Notice>
      )}
      {configured && live.map((flow) => <FinishConnecting key={flow.connectId} flow={flow} now={now} />)}
      {configured && accounts.length === 0 && live.length === 0 && (
        <Empty>No GitHub accounts connected.{!isAdmin && ' Admins connect team organizations.'}</Empty>
      )}
      {configured && accounts.length > 0 && <Groups accounts={accounts} isAdmin={isAdmin} />}
    </SettingsPage>
  )
}

function Groups({ accounts, isAdmin }: { accounts: GitHubAccount[]; isAdmin: boolean }) {
  const own = accounts.filter(({ mine }) => mine)
  const organizations = accounts.filter(({ type }) => type === 'Organization')
  const others = accounts.filter(({ type, mine }) => isAdmin && type === 'User' && !mine)
  return (
    <>
      <Group label="Your account" hint={yoursHint(own.length > 0)} accounts={own} />
      {organizations.length > 0 && (
        <Group label="Organizations" hint="Managed by team admins." accounts={organizations} />
      )}
      {others.length > 0 && (
        <Group
          label="Other people's accounts"
          hint="Owned by each member. Admins can disconnect them from the team."
          accounts={others}
        />
      )}
    </>
  )
}

function Group({ label, hint, accounts }: { label: string; hint: string; accounts: GitHubAccount[] }) {
  return (
    <Setting label={label} help={hint}>
      <StatusList>
        {accounts.map((account) => (
          <AccountRow key={account.accountId} account={account} />
        ))}
        {accounts.length === 0 && <StatusRow title={<span className="hush">Not connected.</span>} />}
      </StatusList>
    </Setting>
  )
}
