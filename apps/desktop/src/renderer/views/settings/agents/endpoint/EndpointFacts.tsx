import { Tag } from '../../../../components/Chip'
import { Notice } from '../../../../components/Notice'
import type { A2aEndpointRecord } from '../../../../lib/room/records'
import { agoText } from '../../../../lib/words/format'

const STOP_WORDS = { supported: 'Supports stop', unsupported: "Can't stop", unknown: 'Stop untested' }

type Card = NonNullable<A2aEndpointRecord['card']>

interface EndpointFactsProps {
  endpoint: A2aEndpointRecord
  agentName: string
  adder: string
}

export function EndpointFacts({ endpoint, agentName, adder }: EndpointFactsProps) {
  const { card, cardUrl, error, credential, sendWork, connection } = endpoint
  return (
    <>
      <div>
        {card && card.name !== agentName && <b>{card.name}</b>}
        <p className="hush cut" title={cardUrl}>
          {cardUrl}
        </p>
      </div>
      {error && <Notice tone="waiting">{error}</Notice>}
      {card?.description && <p className="hush">{card.description}</p>}
      {card && <CardTags {...endpoint} card={card} />}
      {card?.needsCredential && !credential && (
        <Notice tone="waiting">Requires {securityWords(card)}, but no token is set.</Notice>
      )}
      <p className="help">
        {tokenWords(credential)}{' '}
        {sendWork === 'team' ? 'Anyone in the team can send it work.' : `Only ${adder} can send it work.`}
      </p>
      {connection && <ConnectionResult {...connection} />}
    </>
  )
}

function CardTags({ card, cancel, protocol: { speaks, declared } }: A2aEndpointRecord & { card: Card }) {
  const why =
    declared === '0.3'
      ? 'Agent Card declares A2A 0.3.'
      : 'Agent Card declares A2A 1.0, but endpoint responds with A2A 0.3.'
  return (
    <p className="agents-tags">
      <Tag boxed>{card.streaming ? 'Streaming' : 'Polled'}</Tag>
      <Tag boxed>{STOP_WORDS[cancel]}</Tag>
      {speaks === '0.3' && (
        <Tag boxed title={why}>
          A2A 0.3
        </Tag>
      )}
      {card.skills.map(({ id, name }) => (
        <Tag key={id} boxed>
          {name}
        </Tag>
      ))}
    </p>
  )
}

function ConnectionResult({ status, summary, by, at }: NonNullable<A2aEndpointRecord['connection']>) {
  return (
    <p className="help agents-check" role="status" data-failed={status === 'failed' || undefined}>
      {status === 'checking' ? 'Checking the connection…' : `${summary} Checked by ${by.name} ${agoText(at)}.`}
    </p>
  )
}

function securityWords({ security }: Card): string {
  return security.map(({ kind, detail }) => (detail ? `${kind} (${detail})` : kind)).join(' or ') || 'a credential'
}

function tokenWords(credential: A2aEndpointRecord['credential']): string {
  if (!credential) return 'No token.'
  const { kind, headerName, hint, setBy, setAt } = credential
  return `Token: ${kind === 'bearer' ? 'bearer' : `in ${headerName}`} ${hint}, set by ${setBy.name} ${agoText(setAt)}.`
}
