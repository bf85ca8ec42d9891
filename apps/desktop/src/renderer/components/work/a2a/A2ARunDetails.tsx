import type { Artifact, WholeRun } from '../../../lib/room/records'
import { agoText } from '../../../lib/words/format'
import { OutsideLink } from '../../chat/OutsideLink'
import { Notice } from '../../Notice'
import { a2aStateLabel, cancelNote, deliveryNote } from './a2aWords'
import './a2a.css'

interface A2ARunDetailsProps {
  run: WholeRun
  now: number
  /** In the agent's own panel, which is a box already. */
  inAgent?: boolean
}

/** What an agent reported of a run, and how sending and stopping went. */
export function A2ARunDetails({ run: { a2a, state, failReason }, now, inAgent = false }: A2ARunDetailsProps) {
  if (!a2a) return null
  const { externalState, observedAt, following, lastMessage, artifacts, lastError } = a2a
  const reason = state === 'unknown' || state === 'failed' ? failReason : undefined
  // What was taken back before it was sent counts as failed, too, but the agent never saw it.
  const wasTakenBack = state === 'stopped' && a2a.delivery === 'failed'
  return (
    <div className="a2a-run">
      <dl className="a2a-facts">
        <div>
          <dt>It reports</dt>
          <dd>
            {a2aStateLabel(externalState)}
            {observedAt !== undefined && <span className="hush">; seen {agoText(observedAt, now)}</span>}
          </dd>
        </div>
        {!following && (
          <div>
            <dt>Followed</dt>
            <dd>No longer</dd>
          </div>
        )}
      </dl>
      {lastMessage && (inAgent || state !== 'waiting') && (
        <Notice dir="auto" className="a2a-words">
          {lastMessage}
        </Notice>
      )}
      {artifacts.map((artifact) => (
        <Result key={artifact.artifactId} {...artifact} />
      ))}
      <Note text={reason || wasTakenBack ? undefined : deliveryNote(a2a)} isLine={inAgent} />
      <Note text={cancelNote(a2a)} isLine={inAgent} />
      <Note text={reason} isLine={inAgent} hasFailed={state === 'failed'} />
      {following && lastError && <p className="help">Last problem: {lastError}</p>}
    </div>
  )
}

function Result({ name, text, truncated, urls, hasData }: Artifact) {
  return (
    <div className="a2a-result">
      <b>{name || 'Result'}</b>
      {(text || truncated) && (
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls only what has the focus
        <p dir="auto" className="a2a-words hush" tabIndex={0}>
          {text}
          {truncated && ' (cut short)'}
        </p>
      )}
      {urls.map((url) => (
        <OutsideLink key={url} href={url} className="cut">
          {url}
        </OutsideLink>
      ))}
      {hasData && <p className="help">Includes extra data not stored here.</p>}
    </div>
  )
}

function Note({ text, isLine, hasFailed }: { text?: string; isLine: boolean; hasFailed?: boolean }) {
  if (!text) return null
  if (isLine) return <p className={hasFailed ? 'bad' : 'hush'}>{text}</p>
  return <Notice tone={hasFailed ? 'failed' : 'plain'}>{text}</Notice>
}
