// @vitest-environment jsdom
import { fireEvent, render, screen } from '@testing-library/react'
import { api } from '@varlo/backend/api'
import { renderToStaticMarkup } from 'react-dom/server'
import { expect, it } from 'vitest'
import type { BridgeCliStatus, CommandStatus } from '../../../shared/commandsSpec'
import { DAY, HOUR } from '../../lib/words/format'
import { anaWithMachine, InTeam, PATIENCE, withTeam } from '../../testing/inTeam'
import { describeBridge, describeTools } from './commandLine/pathWords'
import { summary } from './diagnostics/summary'
import { avatarAddress } from './github/githubWords'
import { MachineSlots } from './machines/MachineSlots'
import { profileOptions } from './machines/machineWords'
import { keepChoices } from './profiles/keepChoices'

withTeam()

// The stepper shows a change before the room has answered, so a refusal has to undo it.
it("puts the stepper back to the room's number when a change is refused", async () => {
  const { ana, machine } = await anaWithMachine()
  // The default is evaluated only if the list is empty, and then fails the test right here.
  const [listed = expect.fail()] = await ana.query(api.machines.list, {})
  render(<MachineSlots machine={listed} mayChange owner={undefined} />, { wrapper: InTeam })
  const fewer = await screen.findByRole('button', { name: 'Fewer slots' }, PATIENCE)
  // Unlinked behind the stepper's back, after it has rendered, so that the room refuses the
  // changes that follow.
  await ana.mutation(api.machines.unlink, { machineId: machine.machineId })
  // A function, not a value, since the poll below has to read the page anew each time.
  const shown = () => document.querySelector('output')?.textContent
  fireEvent.click(fewer)
  fireEvent.click(fewer)
  // Two quick clicks count from the number on screen, not the room's: 16, 15, 14. The refusal then
  // brings back 16.
  expect(shown()).toBe('14')
  await expect.poll(shown, PATIENCE).toBe('16')
})

// Each row has the pick, the machine's limit, the labels offered and the length sent. With a limit
// of 3 days only "1 day" fits, yet the 7 days picked are cut to 3. An undefined limit means no
// cap, and 0 offers nothing and leaves the pick as it was.
it.each([
  [7 * DAY, 12 * HOUR, ['12 hours'], 12 * HOUR],
  [7 * DAY, 3 * DAY, ['1 day'], 3 * DAY],
  [30 * DAY, undefined, ['1 day', '7 days', '30 days'], 30 * DAY],
  [7 * DAY, 0, [], 7 * DAY],
])('keeps a profile for %d ms on a machine that allows %s', (picked, longest, labels, sent) => {
  const { options, keepForMs } = keepChoices(picked, longest)
  expect([options.map(({ label }) => label), keepForMs]).toEqual([labels, sent])
})

it("offers no longer a keep than the machine's own, and shows a length of its own first", () => {
  const limits = { mostOpenAccess: 'open', slots: 1, longestProfileMs: 3 * DAY } as const
  // The machine's own 3 days match none of the usual lengths, so they get an entry of their own; 7
  // and 30 days exceed the limit and are dropped.
  const labels = profileOptions({ longestProfileMs: 3 * DAY, limits }).map(({ label }) => label)
  expect(labels).toEqual(['3 days', 'No profiles', '1 day'])
})

// Each row has the facts about the command, then the sentence for the bridge, then the one for the
// tools.
it.each<[Partial<CommandStatus>, string, string]>([
  [
    { state: 'missing', install: { kind: 'link', at: '/bin/x', admin: true } },
    "Links /bin/x to this app's bridge (and varlo and varlo-mcp) (requires administrator password).",
    "Links varlo-bridge, varlo and varlo-mcp in /bin with links to this app's own (requires administrator password).",
  ],
  [
    {
      state: 'stale',
      found: '/bin/x',
      target: '/old',
      install: { kind: 'link', at: '/bin/x', admin: false, replaces: '/old' },
    },
    "/bin/x points to a removed copy: /old. Points /bin/x at this app's bridge instead.",
    "/bin/x points to a removed copy. Replaces varlo-bridge, varlo and varlo-mcp in /bin with links to this app's own.",
  ],
  [
    { state: 'other', found: '/opt/x', runs: true, install: { kind: 'none', why: 'package' } },
    'Points to another install: /opt/x. Remove the existing install, then run:',
    'varlo points to another program: /opt/x. Remove the existing install, then run:',
  ],
  [{ found: '/bin/x' }, 'Linked at /bin/x.', 'Linked in /bin.'],
])('says what is on PATH and what a press would do: %o', (facts, ofBridge, ofTools) => {
  // The facts are spread last and may override 'ours'. The last row gives no state, so it is the
  // case of a command that is linked properly.
  const one = { launcher: '', state: 'ours', ...facts } as const
  // Both tools get the same facts as the bridge, so that one row can check both sentences.
  const tools = (['varlo', 'varlo-mcp'] as const).map((name) => ({ name, ...one }))
  const status: BridgeCliStatus = { ...one, platform: 'darwin', command: '', tools }
  // Parses the rendered HTML back into text, so that tags drop out and escaped apostrophes compare
  // as plain ones.
  const read = (describe: typeof describeBridge) =>
    new DOMParser().parseFromString(renderToStaticMarkup(describe(status)), 'text/html').body.textContent
  expect([read(describeBridge), read(describeTools)]).toEqual([ofBridge, ofTools])
})

it("sums up the window's last 30 troubles, also when the main process is silent", () => {
  const line = (at: number) =>
    ({ at, level: 'warn', scope: 'room', message: 'lost', fields: { why: 'no net' } }) as const
  // 31 warnings at 0 to 30 ms, one more than is kept, and an 'info' line that is the newest but no
  // trouble.
  const lines = [...Array.from({ length: 31 }, (_, at) => line(at)), { ...line(99), level: 'info' } as const]
  const text = summary(null, { status: 'no call' }, lines).split('\n')
  expect(text.slice(1, 4)).toEqual(["App: (the main process didn't answer)", '', 'Call: status=no call'])
  // The first trouble listed is that of 1 ms: the one at 0 was pushed out, and the 'info' line
  // took no place. Nine lines before it and 30 troubles make 39.
  expect([text[9], text.length]).toEqual(['1970-01-01T00:00:00.001Z WARN [renderer:room] lost why="no net"', 39])
})

// A web address asks for 64 pixels to fill 32. An inline SVG is changed to draw crisp edges. The
// last one ends in a lone "%", which can't be decoded, and must come through without an error.
it.each([
  ['https://avatars.githubusercontent.com/u/1?v=4', 'v=4&s=64'],
  ['data:image/svg+xml,%3Csvg%20%3E%3Crect/%3E', 'crispEdges'],
  ['data:image/svg+xml,%3Crect%', '%3Crect%'],
])('asks for a sharp picture of %s', (url, part) => {
  expect(avatarAddress(url, 32)).toContain(part)
})
