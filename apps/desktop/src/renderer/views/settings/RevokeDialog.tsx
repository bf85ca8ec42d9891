/*
 * Asks before revoking an invite and carries it out. On success it shows a toast and closes; on
 * failure it stays open with the reason, so the person can try again.
 */
import { api } from '@varlo/backend/api'
import { useState } from 'react'
import { ConfirmDialog } from '../../components/ConfirmDialog'
import { useOneAtATime } from '../../lib/react/oneAtATime'
import type { TeamInvite } from '../../lib/room/records'
import { errorMessage, useToast, useZozuMutation } from '../../lib/session'
import { failureLine, MetaLine } from './MetaLine'

export function RevokeDialog({ invite, onClose }: { invite: TeamInvite; onClose: () => void }) {
  const revoke = useZozuMutation(api.invites.revoke)
  const { show } = useToast()
  const [failure, setFailure] = useState<string>()
  // confirm runs through alone, which guards against a second click while the first request is
  // under way. isBusy words the button meanwhile.
  const [alone, isBusy] = useOneAtATime()

  async function confirm() {
    // Removes the reason of an earlier attempt, so an old failure isn't shown beside a new try.
    setFailure(undefined)
    try {
      await revoke({ inviteId: invite.inviteId })
      show(`Revoked the invite to ${invite.email}`, true)
      // Comes after the await, so a failed request skips both the toast and the closing.
      onClose()
    } catch (error) {
      setFailure(errorMessage(error))
    }
  }

  return (
    <ConfirmDialog
      title={`Revoke the invite to ${invite.email}?`}
      confirmLabel={isBusy ? 'Revoking…' : 'Revoke invite'}
      pendingText="Revoking"
      danger
      onConfirm={() => alone(confirm)}
      onClose={onClose}
    >
      {failure && <MetaLine role="alert" line={failureLine(failure)} />}
      <p>The invite link and token stop working immediately.</p>
    </ConfirmDialog>
  )
}
