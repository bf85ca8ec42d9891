import { api } from '@varlo/backend/api'
import { useState } from 'react'
import { Button } from '../../../../components/Button'
import { Chip, Tag } from '../../../../components/Chip'
import { useNow } from '../../../../lib/react/useNow'
import type { AgentKey } from '../../../../lib/room/records'
import { useAct, useZozuQuery } from '../../../../lib/session'
import { agoText, MINUTE } from '../../../../lib/words/format'
import { Setting } from '../../pieces/Setting'
import { StatusList, StatusRow } from '../../pieces/StatusRow'
import type { Agent } from '../agent'
import { KeyActions } from './KeyActions'
import { NewKey } from './NewKey'
import { scopeLabel } from './ScopePicker'

/** Admins manage no keys either: whoever holds one acts in the adder's name. */
export function AgentKeys({ agent: { agentId, name, addedBy }, isAdder }: { agent: Agent; isAdder: boolean }) {
  const keys = useZozuQuery(api.agents.keys, { agentId })
  const now = useNow(MINUTE)
  const [isMaking, setMaking] = useState(false)
  // Together with the sections above, or they would push it away from under the pointer. A new secret always stays.
  if (!keys && !isMaking) return null
  const newKey = (
    <Button small icon="plus" disabled={!isAdder} data-focus-heir onClick={() => setMaking(true)}>
      New key
    </Button>
  )
  return (
    <Setting label="Agent keys" side={newKey}>
      {!isAdder && <p className="help">Only {addedBy?.name ?? 'the person who added it'} can manage keys.</p>}
      {keys?.length === 0 && <p className="hush">No keys yet.</p>}
      {Boolean(keys?.length) && (
        <StatusList>
          {keys?.map((key) => (
            <KeyRow key={key.keyId} shown={key} now={now} isAdder={isAdder} />
          ))}
        </StatusList>
      )}
      {isMaking && <NewKey agentId={agentId} agentName={name} onClose={() => setMaking(false)} />}
    </Setting>
  )
}

function KeyRow({ shown, now, isAdder }: { shown: AgentKey; now: number; isAdder: boolean }) {
  const { keyId, name, prefix, scopes, createdAt, revokedAt } = shown
  const setScopes = useAct(api.agents.setKeyScopes, { success: 'Scopes saved' })
  const revoke = useAct(api.agents.revokeKey, { success: 'Key revoked.' })
  const title = (
    <>
      <b>{name}</b> <code className="hush small">{prefix}…</code>
    </>
  )
  const age =
    revokedAt === undefined ? (
      <span className="help">made {agoText(createdAt, now)}</span>
    ) : (
      <Chip>Revoked {agoText(revokedAt, now)}</Chip>
    )
  return (
    <StatusRow title={title} side={age}>
      <p className="agents-tags">
        {scopes.map((scope) => (
          <Tag key={scope} boxed>
            {scopeLabel(scope)}
          </Tag>
        ))}
      </p>
      {isAdder && revokedAt === undefined && (
        <KeyActions
          scopes={scopes}
          onSave={(draft) => setScopes({ keyId, scopes: draft })}
          onRevoke={() => revoke({ keyId })}
        />
      )}
    </StatusRow>
  )
}
