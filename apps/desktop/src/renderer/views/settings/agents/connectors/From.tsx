/*
 * Adds the connector's source, with its own leading space, straight after the caller's word, or
 * nothing if it has none.
 */
import type { Connector } from '../../../../lib/room/records'
import { sourceOf } from './connectorWords'

export function From({ connector }: { connector: Connector }) {
  const host = sourceOf(connector)
  if (!host) return null
  return (
    <>
      {' from '}
      <span className="mono soft">{host}</span>
    </>
  )
}
