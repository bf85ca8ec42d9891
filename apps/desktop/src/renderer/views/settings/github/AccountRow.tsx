import { api } from '@varlo/backend/api'
import { useState } from 'react'
import { Button } from '../../../components/Button'
import { ConfirmDialog } from '../../../components/ConfirmDialog'
import { useNow } from '../../../lib/react/useNow'
import type { GitHubAccount } from '../../../lib/room/records'
import { errorMessage, useAct, useSession, useToast, useZozuMutation } from '../../../lib/session'
import { failureLine, MetaLine } from '../MetaLine'
import { GitHubRow } from './GitHubRow'
import { detailLine, errorLine, staysOnGitHub, syncStalled } from './githubWords'

export function AccountRow({ account }: { account: GitHubAccount }) {
  const { accountId, syncState, suspended, settingsUrl, canChangeRepos, canSync, canDisconnect } = account
  const { me } = useSession()
  const now = useNow(30_000)
  const sync = useAct(api.github.sync)
  const [isAsked, setAsked] = useState(false)
  const isSyncing = syncState === 'syncing' && !syncStalled(account, now)
  const side = (
    <>
      {canChangeRepos && (
        <Button small variant="quiet" onClick={() => void window.open(settingsUrl, '_blank', 'noopener,noreferrer')}>
          Change repos
        </Button>
      )}
      {canSync && (
        <Button
          small
          disabled={suspended}
          pending={isSyncing}
          pendingText="Syncing"
          onClick={() => sync({ accountId })}
        >
          {isSyncing ? 'Syncing…' : 'Sync now'}
        </Button>
      )}
      {canDisconnect && (
        <Button small variant="danger" onClick={() => setAsked(true)}>
          Disconnect
        </Button>
      )}
    </>
  )
  return (
    <GitHubRow who={account} line={detailLine(account, me.memberId, now)} side={side} error={errorLine(account, now)}>
      {isAsked && <DisconnectDialog account={account} onClose={() => setAsked(false)} />}
    </GitHubRow>
  )
}

function DisconnectDialog({ account, onClose }: { account: GitHubAccount; onClose: () => void }) {
  const { show } = useToast()
  const disconnect = useZozuMutation(api.github.disconnect)
  const [{ isBusy, error }, setTry] = useState<{ isBusy?: boolean; error?: string }>({})

  async function confirm() {
    setTry({ isBusy: true })
    try {
      await disconnect({ accountId: account.accountId })
      show(`Disconnected ${account.login}`, true)
      onClose()
    } catch (failure) {
      setTry({ error: errorMessage(failure) })
    }
  }

  return (
    <ConfirmDialog
      title={`Disconnect ${account.login}?`}
      confirmLabel={isBusy ? 'Disconnecting…' : 'Disconnect'}
      pendingText="Disconnecting"
      onConfirm={confirm}
      onClose={onClose}
    >
      <div className="setting">
        <p>
          Removes its repos from pickers. Existing projects keep listed repos as disconnected. {staysOnGitHub(account)}
        </p>
        {error && <MetaLine role="alert" line={failureLine(error)} />}
      </div>
    </ConfirmDialog>
  )
}
