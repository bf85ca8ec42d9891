/*
 * The settings page for the viewer's profiles, with their browser logins below. The table follows
 * the query, so neither creating nor deleting a profile touches a local list. The dialog for a new
 * one is held open by a flag here and closes through `onClose`, whether cancelled or done.
 */
import { api } from '@varlo/backend/api'
import { useState } from 'react'
import { Button } from '../../../components/Button'
import { Empty } from '../../../components/Empty'
import type { Profile } from '../../../lib/room/records'
import { useAct, useZozuQuery } from '../../../lib/session'
import { timeLeft } from '../../../lib/words/format'
import { SettingsPage } from '../pieces/SettingsPage'
import { BrowserLogins } from './BrowserLogins'
import { CreateProfile } from './CreateProfile'

export function Profiles() {
  // Undefined until the query answers; the page then shows neither the table nor "No profiles
  // yet.", which would be a false claim.
  const profiles = useZozuQuery(api.profiles.mine, {})
  // The dialog is mounted only while this is true, so each opening starts with an empty form and
  // no consent.
  const [isCreating, setCreating] = useState(false)
  return (
    <SettingsPage
      title="Profiles"
      intro="Your own logins, settings and skills on one machine, kept apart from its setup. A profile exists only on that machine, and the bridge deletes it, with your logins, when it expires."
      actions={
        <Button variant="primary" icon="plus" onClick={() => setCreating(true)}>
          New profile
        </Button>
      }
    >
      {profiles && (profiles.length > 0 ? <ProfileTable profiles={profiles} /> : <Empty>No profiles yet.</Empty>)}
      <BrowserLogins />
      {isCreating && <CreateProfile onClose={() => setCreating(false)} />}
    </SettingsPage>
  )
}

/**
 * A profile can outlast its machine in the list: the cell then reads "Gone", and Delete is still
 * offered. A status other than 'creating' reads as "Ready".
 */
function ProfileTable({ profiles }: { profiles: Profile[] }) {
  // Runs on the first click, with no question before it.
  const remove = useAct(api.profiles.remove, { success: 'Profile deleted.' })
  return (
    <table className="settings-table" aria-label="Profiles">
      <thead>
        <tr>
          <th>Profile</th>
          <th>Machine</th>
          <th data-narrow>Status</th>
          <th data-narrow>Kept</th>
          <th data-narrow>
            <span className="unseen">Actions</span>
          </th>
        </tr>
      </thead>
      <tbody>
        {profiles.map(({ profileId, name, machine, status, expiresAt }) => (
          <tr key={profileId}>
            <td className="cut">{name}</td>
            <td className="soft cut">{machine ? <span className="digits">{machine.name}</span> : 'Gone'}</td>
            <td className="soft">{status === 'creating' ? 'Creating' : 'Ready'}</td>
            <td className="soft">{timeLeft(expiresAt)}</td>
            <td data-end>
              <Button variant="danger" small icon="trash" onClick={() => remove({ profileId })}>
                Delete
              </Button>
            </td>
          </tr>
        ))}
      </tbody>
    </table>
  )
}
