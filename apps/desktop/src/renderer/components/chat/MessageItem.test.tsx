// @vitest-environment jsdom
import { act, fireEvent, render, screen, waitFor } from '@testing-library/react'
import { api } from '@varlo/backend/api'
import type { Id } from '@varlo/backend/dataModel'
import { getFunctionName } from 'convex/server'
import { afterEach, describe, expect, it, vi } from 'vitest'
import { createNav, NavContext } from '../../lib/navigation/nav'
import type { Message } from '../../lib/room/records'
import { anaWithMachine, InTeam, PATIENCE, withTeam } from '../../testing/inTeam'
import { AgentAnswer } from './agents/AgentAnswer'
import { MessageItem, type MessageItemProps } from './MessageItem'
import * as content from './message/MessageContent'
import { dropEdit } from './unsentEdits'

const room = withTeam()
const nav = createNav(() => {})
const ben = { memberId: 'ben00000' as Id<'members'>, name: 'Ben', kind: 'person' } as const
const ana = () => ({ memberId: room.team.memberId, name: 'Ana', kind: 'person' }) as const
const messageId = 'message' as Id<'messages'>

function item(fields: Partial<Message>, props?: Partial<MessageItemProps>) {
  const message: Message = {
    ...{
      messageId,
      channelId: 'channel' as Id<'channels'>,
      postedAt: 1,
      author: ben,
      body: 'Hello',
      format: 'markdown',
    },
    ...{ attachments: [], previews: [], reactions: [], repliers: [], replyCount: 0, mentionsMe: false },
    ...{ mentionedTasks: [], mentionedRuns: [], addressedRuns: [] },
    ...fields,
  }
  return (
    <InTeam>
      <NavContext value={nav}>
        <MessageItem message={message} members={[ben]} onReply={() => {}} {...props} />
      </NavContext>
    </InTeam>
  )
}

async function show(fields: Partial<Message>, props?: Partial<MessageItemProps>) {
  const { rerender, unmount } = render(item(fields, props))
  const row = await screen.findByRole('article', {}, PATIENCE)
  fireEvent.pointerMove(row)
  return { row, rerender, unmount }
}

/** Stands between the row and the room, whose functions have their own tests. */
function watchCalls(answer: () => Promise<unknown> = async () => null) {
  const mutation = vi.spyOn(room.client, 'mutation').mockImplementation(answer)
  return () => mutation.mock.calls.map(([fn, { teamId, ...args }]) => [getFunctionName(fn), args])
}

it('is drawn again only when what it shows has changed', async () => {
  const drawings = vi.spyOn(content, 'MessageContent')
  const fields = { body: 'Ask <@ben00000>', lastReplySeq: 5, replyCount: 1 }
  const { row, rerender } = await show(fields, { readSeq: 1, newReplies: { count: 0 } })
  drawings.mockClear()
  const stranger = { memberId: 'run00000', name: 'Codex', kind: 'run' } as const
  rerender(item(structuredClone(fields), { readSeq: 2, newReplies: { count: 0 }, members: [ben, stranger] }))
  expect(drawings).not.toHaveBeenCalled()
  expect(row.textContent).toMatch(/Ask @Ben.*1 reply +New/s)

  rerender(item(fields, { members: [{ ...ben, name: 'Benno' }], newReplies: { count: 3, more: true } }))
  expect(drawings).toHaveBeenCalled()
  expect(row.textContent).toMatch(/Ask @Benno.*1 reply +3\+ new/s)
})

it('names those who left the team', async () => {
  const { ana } = await anaWithMachine()
  await ana.mutation(api.agents.add, { name: 'Scout', connection: 'cli' })
  const scout = (await ana.query(api.teams.members, {})).at(-1)
  if (!scout) throw new Error('The agent was not added.')
  await ana.mutation(api.members.remove, { memberId: scout.memberId })
  const { row } = await show({ body: `Ask <@${scout.memberId}>` })
  await waitFor(() => expect(row.textContent).toContain('Ask @Scout'), PATIENCE)
})

it.each([
  ['a long text', { body: `**Noon**\n\n${'so '.repeat(2000)}` }, /^Noon (so )+…$/],
  ['a page', { format: 'html', body: '<style>p {}</style><p>Fares &amp; times' }, /^Fares & times$/],
  [
    'a message to a run',
    { body: '<@run:run00000> go', addressedRuns: [{ runId: 'run00000', label: 'Codex' }] },
    /^@Codex go$/,
  ],
  ['a file alone', { body: '' }, /^Sent an attachment$/],
])('tells at the first stop of Tab what %s says', async (_what, fields, words) => {
  await show(fields as Partial<Message>)
  expect(screen.getByRole('button', { name: 'React' }).ariaDescription).toMatch(words)
})

it('stands on the left when a run that you drive posted it, and says so before you delete it', async () => {
  const calls = watchCalls()
  const { row } = await show({ author: ana(), asRun: { runId: 'run' as Id<'runs'>, label: 'Codex' }, replyCount: 2 })
  expect(row.dataset.right).toBeUndefined()
  screen.getByText('Run, Ana answers for it')
  screen.getByRole('button', { name: 'Edit' })
  fireEvent.click(screen.getByRole('button', { name: 'More actions' }))
  fireEvent.click(await screen.findByRole('menuitem', { name: 'Delete message' }))
  await screen.findByText(/It has replies, so .* stays in its place\. Written by Codex\./)
  expect(calls()).toEqual([])
  fireEvent.click(screen.getByRole('button', { name: 'Delete' }))
  expect(calls()).toEqual([['messages:delete', { messageId }]])
})

describe('editing', () => {
  const twin = { ...ben, memberId: 'twin0000' }
  const run = { memberId: 'run00000', name: 'Codex', kind: 'run' } as const
  const box = () => screen.getByRole<HTMLTextAreaElement>('textbox', { name: 'Edit message' })
  const type = (value: string) => fireEvent.change(box(), { target: { value } })
  const press = (key: string, more?: object) => {
    fireEvent.keyDown(box(), { key, ...more })
    fireEvent.keyUp(window, { key })
  }
  const closed = () => waitFor(() => expect(screen.queryByRole('textbox')).toBeNull())

  // An edit outlives its view.
  afterEach(() => dropEdit(room.team.memberId, messageId))

  async function edit(fields: Partial<Message>) {
    const shown = await show({ author: ana(), ...fields }, { members: [ben, twin, run] })
    fireEvent.click(screen.getByRole('button', { name: 'Edit' }))
    return shown
  }

  it('sends nothing for blank or equal text', async () => {
    const calls = watchCalls()
    await edit({ body: 'Ask <@ben00000> now' })
    press('Enter')
    await closed()
    fireEvent.click(screen.getByRole('button', { name: 'Edit' }))
    type(' ')
    press('Enter')
    await act(async () => {})
    expect([box().value, calls()]).toEqual([' ', []])
  })

  it('takes equal text for a change when it names another member of that name', async () => {
    const calls = watchCalls()
    await edit({ body: 'Ask <@ben00000>' })
    type('Ask @B')
    press('ArrowDown')
    fireEvent.keyDown(box(), { key: 'Enter' })
    // The Enter that picked is still down.
    press('Enter')
    expect([box().value, calls()]).toEqual(['Ask @Ben ', []])
    press('Enter')
    await closed()
    expect(calls()).toEqual([['messages:edit', { messageId, body: 'Ask <@twin0000> ' }]])
  })

  it('keeps a run that ends meanwhile addressed, and the text when the room refuses', async () => {
    const calls = watchCalls(() => Promise.reject(new Error('Too long.')))
    const fields = {
      body: '<@run:run00000> go',
      addressedRuns: [{ runId: run.memberId as Id<'runs'>, label: 'Codex' }],
    }
    const { rerender } = await edit(fields)
    rerender(item({ author: ana(), ...fields }))
    type('@Codex go ```')
    press('Enter')
    expect(calls()).toEqual([])
    press('Enter', { ctrlKey: true })
    await screen.findByRole('alert')
    expect([box().value, calls()]).toEqual([
      '@Codex go ```',
      [['messages:edit', { messageId, body: '<@run:run00000> go ```' }]],
    ])
  })

  it('goes on in the channel when it was begun in the thread', async () => {
    const inThread = await show({ author: ana() }, { inReplies: true })
    fireEvent.click(screen.getByRole('button', { name: 'Edit' }))
    type('Hello again')
    inThread.unmount()
    await edit({})
    expect(box().value).toBe('Hello again')
  })

  it('ends on Escape only once the list of mentions is closed', async () => {
    await edit({})
    type('Hello @')
    press('Escape')
    expect(box().hasAttribute('aria-controls')).toBe(false)
    press('Escape')
    await closed()
  })
})

it('takes back a reaction that is picked a second time, however a keyboard wrote it', async () => {
  const calls = watchCalls()
  await show({ reactions: [{ emoji: '❤', count: 1, mine: true, names: ['Ana'] }] }, { inPins: true })
  fireEvent.click(screen.getByRole('button', { name: '❤ 1. Ana reacted with ❤. Remove yours' }))
  expect(calls()).toEqual([])
  fireEvent.click(screen.getByRole('button', { name: 'React' }))
  fireEvent.click(await screen.findByLabelText('heart love ❤️'))
  expect(calls()).toEqual([['messages:unreact', { messageId, emoji: '❤️' }]])
})

it("asks for a private picture's link once it is in sight, and again only when that runs out", async () => {
  let comeIntoSight = () => {}
  vi.stubGlobal(
    'IntersectionObserver',
    class {
      constructor(tell: (entries: object[]) => void) {
        comeIntoSight = () => tell([{ isIntersecting: true }])
      }
      observe() {}
      disconnect() {}
    },
  )
  const lives = [20_000, 600_000]
  const calls = watchCalls(async () => ({
    url: `https://a.example/${lives[0]}`,
    expiresAt: Date.now() + (lives.shift() ?? 0),
  }))
  await show({
    attachments: [{ index: 0, name: 'a.png', size: 1, contentType: 'image/png', kind: 'image', restricted: true }],
  })
  expect(calls()).toEqual([])
  act(comeIntoSight)
  const picture = await screen.findByAltText<HTMLImageElement>('a.png')
  expect(calls()).toHaveLength(1)
  fireEvent.error(picture)
  await waitFor(() => expect(picture.src).toBe('https://a.example/600000'))
  fireEvent.error(picture)
  expect(calls()).toHaveLength(2)
  screen.getByText('a.png')
})

it("counts down an agent's proposal of a thread, and answers it", async () => {
  const calls = watchCalls()
  const proposal = { status: 'pending', canDecide: true, title: 'Fares', triggerMessageId: messageId } as const
  await show({ a2a: { runId: 'run' as Id<'runs'>, proposal: { ...proposal, expiresAt: Date.now() + 30_000 } } })
  screen.getByText(/^Opens a thread for “Fares” in \d+s\.$/)
  fireEvent.click(screen.getByRole('button', { name: 'No' }))
  expect(calls()).toEqual([['messages:answerProposal', { messageId, open: false }]])
})

it('sends a choice as the question wrote it, and releases it when that fails', async () => {
  const onAnswer = vi.fn().mockResolvedValueOnce(false).mockResolvedValueOnce(true)
  render(<AgentAnswer agent="Quill" question="Which build: staging or production?" onAnswer={onAnswer} />)
  for (const [name, pressed] of [
    ['Staging', 'false'],
    ['Production', 'true'],
  ]) {
    await act(async () => fireEvent.click(screen.getByRole('button', { name })))
    expect(screen.getByRole('button', { name }).ariaPressed).toBe(pressed)
  }
  expect(onAnswer.mock.calls).toEqual([['staging'], ['production']])
})
