/*
 * Shows the viewer's saved browser logins as a table, and nothing at all when there are none. The
 * rows come from a query; the buttons send a mutation and leave the table to the query, with no
 * local copy to keep in step. Forgetting a login and ending the browser that uses it are separate
 * acts, so a kept login in use offers both.
 */
import { api } from '@varlo/backend/api'
import { Button } from '../../../components/Button'
import { useToday } from '../../../lib/react/useToday'
import { useAct, useZozuQuery } from '../../../lib/session'
import { keptText } from '../../browser/browserWords'

/** Also those of channels that the viewer has left, where nothing else shows them. */
export function BrowserLogins() {
  const saved = useZozuQuery(api.savedLogins.mine, {})
  const forget = useAct(api.savedLogins.forget, { success: 'Saved logins forgotten' })
  const end = useAct(api.browsers.end, { success: 'Browser ended' })
  useToday()
  // Covers both a query still loading and an empty list. It has to stay below the hooks, which
  // React needs in the same order on each render.
  if (!saved?.length) return null
  return (
    <section aria-labelledby="browser-logins">
      <h2 className="label" id="browser-logins">
        Your logins in shared browsers
      </h2>
      <table className="settings-table" aria-labelledby="browser-logins">
        <thead>
          <tr>
            <th>Logins</th>
            <th>Channel</th>
            <th>Kept</th>
            <th>
              <span className="unseen">Actions</span>
            </th>
          </tr>
        </thead>
        <tbody>
          {saved.map(({ savedLoginId, name, status, keep, expiresAt, channel, usedBy }) => (
            <tr key={savedLoginId}>
              <td className="cut">{name}</td>
              <td className="soft cut">{placeOf(channel)}</td>
              <td className="soft">{status === 'kept' ? keptText({ keep, expiresAt }) : 'Forgotten, still in use'}</td>
              <td data-end>
                {usedBy && (
                  <Button variant="danger" small icon="stop" onClick={() => end({ browserId: usedBy })}>
                    End browser
                  </Button>
                )}{' '}
                {status === 'kept' && (
                  <Button variant="danger" small icon="trash" onClick={() => forget({ savedLoginId })}>
                    Forget
                  </Button>
                )}
              </td>
            </tr>
          ))}
        </tbody>
      </table>
    </section>
  )
}

/**
 * Null stands for a channel the viewer has left, and a missing or empty name for a direct message.
 * So `{ name: 'design' }` gives "#design" and `{}` gives "A direct message".
 */
function placeOf(channel: { name?: string } | null): string {
  if (!channel) return 'A channel you left'
  return channel.name ? `#${channel.name}` : 'A direct message'
}
