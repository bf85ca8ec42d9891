// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen, waitFor, within } from '@testing-library/react'
import { api } from '@varlo/backend/api'
import type { TestCaller } from '@varlo/room-host/testing'
import { ConvexProvider, type ConvexReactClient } from 'convex/react'
import { type FunctionReference, getFunctionName } from 'convex/server'
import { afterEach, expect, it, onTestFinished, vi } from 'vitest'
import { ToastProvider } from '../../../components/Toasts'
import { SessionProvider } from '../../../lib/session/teamSession'
import { makeTeam, PATIENCE } from '../../../testing/inTeam'
import { Agents } from './Agents'
import { KeyActions } from './keys/KeyActions'

// After `inTeam`, which makes the page fit for the room's bundler.
const { addAgentWithKey, askMcp, openRoom, serveCallback, talkingTeam } = await import('@varlo/backend/testing')
const { startIssuer } = await import('../../../../../../../stand-ins/issuer/testing')

afterEach(cleanup)

/**
 * Waits for the button to appear and matches its whole name. It throws if two buttons share that
 * name, so a step pressing 'Revoke' also proves there is just one at that moment.
 */
const press = async (name: string) => fireEvent.click(await screen.findByRole('button', { name }, PATIENCE))
const shows = (text: string | RegExp) => screen.findByText(text, {}, PATIENCE)

/** On a room in memory: the room of the other tests has its own sign-in, which no assistant shares. */
async function showAgents(person: TestCaller) {
  const [team] = await person.query(api.teams.mine, {})
  // One watch for each query and arguments, shared by the components that ask for the same thing,
  // as the connector sections do with their list.
  const watches = new Map<string, { value?: unknown }>()
  // Stands in for the Convex client with just the two members given here, hence the cast where it
  // is passed to the provider.
  const client = {
    mutation: person.mutation,
    watchQuery(query: FunctionReference<'query'>, args: object) {
      const key = JSON.stringify([getFunctionName(query), args])
      if (!watches.has(key)) {
        // The empty entry is stored before the watch has started, so a second request in the
        // meantime finds it and starts no other. Its missing value reads as a query still loading.
        watches.set(key, {})
        void person.watch(query, args).then((watch) => watches.set(key, watch))
      }
      // Redraws on a timer instead of on real changes; the returned function stops the timer when
      // the component unsubscribes.
      const onUpdate = (redraw: () => void) => {
        const timer = setInterval(redraw, 50)
        return () => clearInterval(timer)
      }
      // The map is read again at each call, so the result comes from the real watch as soon as it
      // has replaced the empty entry.
      return { onUpdate, localQueryResult: () => watches.get(key)?.value, journal: () => undefined }
    },
  }
  render(
    <ToastProvider>
      <ConvexProvider client={client as unknown as ConvexReactClient}>
        <SessionProvider team={team ?? expect.fail()}>
          <Agents />
        </SessionProvider>
      </ConvexProvider>
    </ToastProvider>,
  )
}

it('approves a hosted assistant, revokes what it subscribed to, and disconnects it', async () => {
  const issuer = await startIssuer({ https: false })
  onTestFinished(() => issuer.close())
  const room = await openRoom({ env: issuer.roomSettings })
  // Builds each identity from the issuer's URL and the email, so the team's people belong to the
  // same issuer that is asked for Ana's connector token.
  const as = (person: { name: string; email: string }) =>
    room.as({ ...person, tokenIdentifier: `${issuer.url}|${person.email}` })
  const { ana } = await makeTeam({ as }, ['Ana'])
  const assistant = { id: 'https://assistant.example/client.json', name: 'The most helpful of all assistants' }
  const token = await issuer.connectorToken(ana, `${room.siteUrl}/mcp`, assistant)
  // The assistant makes its first call before the page is drawn, and the page is then expected to
  // show one connection waiting.
  await askMcp(room, token, 'initialize', {})

  await showAgents(ana)
  await shows('1 waiting for you')
  await shows('assistant.example')
  await press('Review')
  await press('Add to Tidewater')
  // The 34-character name is expected cut to its first 23 characters, ending at a whole word.
  await shows('The most helpful of all joined Tidewater')
  await askMcp(room, token, 'events/subscribe', (await serveCallback()).wish())
  await shows('1 active')
  await press('Revoke')
  await press('Revoke subscription')
  // The text goes away only after the room has answered, so its absence has to be waited for.
  await waitFor(() => expect(screen.queryByText('1 active')).toBeNull(), PATIENCE)
  await press('Disconnect')
  await shows('Disconnected The most helpful of all')
  // Disconnecting leaves the agent in the team as its last member, but with no way to reach it.
  expect((await ana.query(api.teams.members, {})).at(-1)).toMatchObject({ kind: 'agent', reach: null })
})

// Each row gives the viewer and the enabled buttons expected in the agent's panel, in page order.
// Ben adds the agent below, so his row is the one with buttons.
it.each([
  ['an admin', 'ana', []],
  ['its adder', 'ben', ['Connect', 'Add', 'New key', 'Change scopes', 'Revoke']],
  ['another member', 'cy', []],
] as const)('offers %s what the room allows them of an agent', async (_who, viewer, offered) => {
  const team = await talkingTeam()
  await addAgentWithKey(team.room, team.ben, 'Lookout', ['zozu.read'])
  await showAgents(team[viewer])
  // Waits for a text from each slower section first; counting buttons earlier could miss some and
  // let an empty list pass too soon.
  for (const loaded of ['Read projects', 'A2A endpoint', 'Routine webhook']) await shows(loaded)
  const buttons = within(screen.getByRole('region', { name: 'Lookout' })).getAllByRole('button')
  expect(buttons.filter((button) => !button.matches(':disabled')).map((button) => button.textContent)).toEqual(offered)
})

it('starts from the scopes a key has by now, whichever window changed them', async () => {
  const onSave = vi.fn(async () => true)
  const actions = { onSave, onRevoke: async () => {} }
  const { rerender } = render(<KeyActions {...actions} scopes={['zozu.read', 'terminals.drive']} />)
  // Narrows the scopes on the same mounted component, before its editor is opened. Saving without
  // a change must then send the new list, not the one from the first render.
  rerender(<KeyActions {...actions} scopes={['zozu.read']} />)
  await press('Change scopes')
  await press('Save scopes')
  expect(onSave).toHaveBeenCalledWith(['zozu.read'])
})
