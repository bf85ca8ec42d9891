import { api } from '@varlo/backend/api'
import { Empty } from '../../components/Empty'
import { useZozuQuery } from '../../lib/session'
import { ago } from '../../lib/words/format'
import { SettingsPage } from './pieces/SettingsPage'

export function Activity() {
  const entries = useZozuQuery(api.activity.list, { limit: 100 })
  return (
    <SettingsPage title="Activity">
      <table className="settings-table" aria-label="Activity">
        <thead>
          <tr>
            <th data-narrow>When</th>
            <th>Who</th>
            <th>What</th>
          </tr>
        </thead>
        <tbody>
          {entries?.map(({ at, actor, accountable, action }, index) => (
            <tr key={index}>
              <td className="hush">{ago(at)}</td>
              <td className="cut">
                {actor.name}
                {accountable && <span className="hush">, for {accountable.name}</span>}
              </td>
              <td className="digits soft cut">{action}</td>
            </tr>
          ))}
        </tbody>
      </table>
      {entries?.length === 0 && <Empty>No activity yet.</Empty>}
    </SettingsPage>
  )
}
