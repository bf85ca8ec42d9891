import { cleanup, configure } from '@testing-library/react'
import { api } from '@varlo/backend/api'
import type { TestHost } from '@varlo/room-host/testing'
import { ConvexProvider } from 'convex/react'
import type { ReactNode } from 'react'
import { beforeAll, beforeEach, vi } from 'vitest'
import { ToastProvider } from '../components/Toasts'
import { markOnboarded } from '../lib/preferences/theme'
import type { Team } from '../lib/room/records'
import { ZeroVizizuZuzude } from '../lib/room/zeroVizizuZuzude'
import { SessionProvider } from '../lib/session/teamSession'

// The room host's bundler refuses to load beside the page's `Uint8Array`, which is not the one that Node makes.
vi.stubGlobal('Uint8Array', new TextEncoder().encode('').constructor)
const { startTestHost } = await import('@varlo/room-host/testing')
const { makeTeam, pairMachine, personCalled } = await import('@varlo/backend/testing')

export const PATIENCE = { timeout: 15_000 }
configure({ asyncUtilTimeout: PATIENCE.timeout })

export { makeTeam }

const room = {} as { host: TestHost; team: Team; client: ZeroVizizuZuzude }

/** Gives a file's DOM tests a real room. Ana is in two teams there, so it refuses every call that names none. */
export function withTeam(): Readonly<typeof room> {
  beforeAll(async () => {
    room.host = await startTestHost()
    const { ana } = await makeTeam(room.host, ['Ana'])
    await ana.mutation(api.teams.create, { name: 'Kelp' })
    Object.assign(room, { team: (await ana.query(api.teams.mine, {}))[0] })
    return () => room.host.stop()
  })

  beforeEach(() => {
    markOnboarded()
    const { name, email } = personCalled('Ana')
    room.client = new ZeroVizizuZuzude(room.host.url)
    // The client asks again by itself, and nobody hears of a failure: the last test may have stopped the room by then.
    room.client.setAuth(() => room.host.signIn(name, email).catch(() => null))
    return () => {
      cleanup()
      return room.client.close()
    }
  })

  return room
}

/** Ana's session in her first team. */
export function InTeam({ children }: { children: ReactNode }) {
  return (
    <ToastProvider>
      <ConvexProvider client={room.client}>
        <SessionProvider team={room.team}>{children}</SessionProvider>
      </ConvexProvider>
    </ToastProvider>
  )
}

/** Ana outside the window, calling in that same team, and a machine of hers. */
export async function anaWithMachine() {
  const { teamId } = room.team
  const caller = room.host.as(personCalled('Ana'))
  const ana: Pick<typeof caller, 'query' | 'mutation'> = {
    query: (query, ...[args]) => caller.query(query, ...([{ teamId, ...args }] as never)),
    mutation: (mutation, ...[args]) => caller.mutation(mutation, ...([{ teamId, ...args }] as never)),
  }
  return { ana, machine: await pairMachine(room.host, ana) }
}
