import { api } from '@varlo/backend/api'
import { SEEN_OF_PULL_REQUESTS } from '@varlo/backend/lib/pullRequestWords'
import { useState } from 'react'
import { Button } from '../../../components/Button'
import { Input } from '../../../components/Input'
import type { GitHubConnect, OfferedAccount } from '../../../lib/room/records'
import { useAct } from '../../../lib/session'
import { Setting } from '../pieces/Setting'
import { StatusList, StatusRow, StatusWord } from '../pieces/StatusRow'
import { GitHubRow } from './GitHubRow'
import { expiresText, REFUSED, selectionWords } from './githubWords'

export function FinishConnecting({ flow, now }: { flow: GitHubConnect; now: number }) {
  const { connectId, status, teamName, githubLogin, accounts, checkStaleAt = 0 } = flow
  const end = useAct(api.github.endConnect)
  const confirm = useAct(api.github.confirmConnect)
  const head = headOf(flow, now)
  const isOpen = status !== 'connected' && status !== 'cancelled'
  const possible = accounts.filter(({ canConnect }) => canConnect)
  const hint = `Everyone in ${teamName} will see the connected repo names, and ${SEEN_OF_PULL_REQUESTS}. If ${githubLogin} isn't your GitHub account, someone else finished this on GitHub: choose Cancel.`
  const endButton = (
    <Button small onClick={() => end({ connectId })}>
      {head.action}
    </Button>
  )
  return (
    <Setting label="Finish connecting" help={isOpen && hint}>
      <StatusList>
        <StatusRow title={<span role="status">{head.title}</span>} line={head.line} side={endButton} />
        {flow.needsCode && <CodeRow connectId={connectId} />}
        {accounts.map((account) => (
          <OfferedRow
            key={account.installationId}
            account={account}
            checking={status === 'checking' && now < checkStaleAt}
            primary={account.claimed || possible.length === 1}
            onConnect={() => confirm({ connectId, installationId: account.installationId })}
          />
        ))}
      </StatusList>
    </Setting>
  )
}

function headOf({ status, connectedLogin, teamName, cancelled, githubLogin, expiresAt }: GitHubConnect, now: number) {
  if (status === 'cancelled') return { title: cancelled, action: 'Dismiss' }
  if (status === 'connected') {
    const title = (
      <>
        Connected <b>{connectedLogin}</b> to {teamName}.
      </>
    )
    return { title, line: 'Its repos show in the repo pickers as they sync.', action: 'Done' }
  }
  return {
    title: (
      <>
        GitHub signed in as <b>{githubLogin}</b>.
      </>
    ),
    line: expiresText(expiresAt, now),
    action: 'Cancel',
  }
}

function CodeRow({ connectId }: Pick<GitHubConnect, 'connectId'>) {
  const enterCode = useAct(api.github.enterCode)
  const [code, setCode] = useState('')
  const form = (
    <form
      className="github-code"
      onSubmit={(event) => {
        event.preventDefault()
        void enterCode({ connectId, code })
      }}
    >
      <Input
        aria-label="Code"
        className="mono"
        placeholder="XXXX-XXXX"
        value={code}
        onChange={(event) => setCode(event.target.value)}
      />
      <Button type="submit" variant="primary" disabled={code.trim() === ''}>
        Continue
      </Button>
    </form>
  )
  return <StatusRow title="Enter the code that your browser shows." line="It proves that this was you." side={form} />
}

interface OfferedRowProps {
  account: OfferedAccount
  checking: boolean
  primary: boolean
  onConnect: () => unknown
}

function OfferedRow({ account, checking, primary, onConnect }: OfferedRowProps) {
  const { suspended, connected, canConnect, refused, why, refusal = 'self' } = account
  const side = canConnect ? (
    <Button
      small
      variant={primary ? 'primary' : 'plain'}
      pending={checking}
      pendingText="Connecting"
      onClick={onConnect}
    >
      {checking && account.checking ? 'Connecting…' : 'Connect'}
    </Button>
  ) : (
    <StatusWord mark={connected ? 'good' : undefined}>{connected ? 'Connected' : REFUSED[refusal]}</StatusWord>
  )
  const line = (
    <>
      <p>{suspended ? 'Suspended on GitHub' : selectionWords(account)}</p>
      {!refused && !connected && why && <p>{why}</p>}
    </>
  )
  return <GitHubRow who={account} line={line} side={side} error={refused} />
}
