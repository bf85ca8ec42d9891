import { rmSync, truncateSync, writeFileSync } from 'node:fs'
import type { RequestListener } from 'node:http'
import { join } from 'node:path'
import type { RoomFeature } from '@varlo/protocol'
import { ConvexError } from 'convex/values'
import { expect, it, onTestFinished, vi } from 'vitest'
import { shellWords } from '../adapters'
import { localRequests } from '../dispatch'
import { LocalSocket } from '../local/localSocket'
import { threadHint } from '../runMessages/answerHints'
import { temporaryFolder, testComputer } from '../testing'
import { serveHttp } from '../testing/httpServer'
import { sessionInProcess } from '../testing/sessionInProcess'
import { describeRunFile } from './runFiles'

async function sessionWithTwoFiles(roomLacks?: RoomFeature) {
  const session = await sessionInProcess({ roomLacks })
  const onUpload = vi.fn<RequestListener>((_request, response) => response.end('{"storageId":"s"}'))
  const uploadUrl = await serveHttp(onUpload)
  const post = vi.fn(async (_post: object) => ({ label: 'Run', place: '#general', messageId: 'm' }))
  Object.assign(session.link, { say: post, attachUrl: async () => ({ uploadUrl, uploadId: 'u' }) })
  const second = join(session.workspace, 'b.txt')
  writeFileSync(join(session.workspace, 'a.png'), '')
  writeFileSync(second, 'one')
  const files = await Promise.all(['a.png', 'b.txt'].map((name) => describeRunFile(name, session.workspace)))
  const command = new AbortController()
  const say = (fields: object = {}) => session.ask('say', { in: '#general', files, ...fields }, command.signal)
  return { ...session, onUpload, post, second, files, command, say }
}

type Session = Awaited<ReturnType<typeof sessionWithTwoFiles>>

it.each<[string, (session: Session) => unknown]>([
  ['b.txt changed after the command read it.', ({ second }) => writeFileSync(second, 'two')],
  ['b.txt changed or went away after the command read it.', ({ second }) => rmSync(second)],
  [
    'Each file needs its path, size and sha256.',
    ({ files }) => files.push({ path: '/a', size: 1, sha256: 'A'.repeat(64) }),
  ],
  ['A message can carry at most 10 files.', ({ files }) => files.push(...Array(9).fill(files[0]))],
  [
    "The room didn't take a.png (HTTP 413).",
    ({ onUpload }) => onUpload.mockImplementation((_, response) => response.writeHead(413).end()),
  ],
  [
    "Couldn't upload a.png to the room: ",
    ({ onUpload }) => onUpload.mockImplementation((request) => request.destroy()),
  ],
  [
    'The command stopped waiting while the files uploaded',
    ({ onUpload, command }) => onUpload.mockImplementation(() => command.abort()),
  ],
  ["The room didn't take the message. Try again.", ({ link }) => Object.assign(link, { attachUrl: async () => null })],
  [
    'This run has ended.',
    ({ link }) =>
      Object.assign(link, {
        attachUrl: () => Promise.reject(new ConvexError({ code: 'conflict', message: 'This run has ended.' })),
      }),
  ],
])('posts nothing and says: %s', async (reason, spoil) => {
  const session = await sessionWithTwoFiles()
  spoil(session)
  await expect(session.say()).rejects.toThrow(reason)
  expect(session.post).not.toHaveBeenCalled()
})

it('says at once that the room is out of reach, and posts once what was sent again while it was silent', async () => {
  const { say, post, link } = await sessionWithTwoFiles()
  link.isReachable = async () => false
  await expect(say()).rejects.toThrow("The room can't be reached, so nothing was posted.")
  link.isReachable = async () => true
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  let answer = (_said: { label: string; place: string; messageId: string }) => {}
  post.mockReturnValueOnce(new Promise((resolve) => (answer = resolve)))
  const tries = Array.from({ length: 3 }, () =>
    expect(say({ files: undefined })).rejects.toThrow("won't post it twice"),
  )
  await vi.advanceTimersByTimeAsync(10_000)
  await Promise.all(tries)
  const last = say({ files: undefined })
  const said = { label: 'Run', place: '#general', messageId: 'm' }
  answer(said)
  expect([await last, post.mock.calls.length]).toEqual([said, 1])
  await say({ files: undefined })
  expect(post).toHaveBeenCalledTimes(2)
})

it('sends a room that takes no files the text alone, and no room a run key', async () => {
  const { say, post, onUpload, start, printed } = await sessionWithTwoFiles('run_say_files')
  await expect(say()).rejects.toThrow('This room is too old to take files from runs.')
  await say({ files: undefined, text: 'Use vrt_12345678' })
  expect([post.mock.calls, onUpload.mock.calls]).toEqual([
    [[{ terminalRef: 't', in: '#general', text: 'Use vrt_[hidden]' }]],
    [],
  ])
  await start('printing', 'echo vrt_12345678')
  await printed('printing', 'vrt_[hidden]')
})

it("posts as a thread's run with the words of its hint, but not from another thread or after sharing stopped", async () => {
  const { bridge, post, tell } = await sessionWithTwoFiles()
  const socket = new LocalSocket(
    bridge.options.socketPath,
    localRequests(bridge, async () => {}),
  )
  await socket.start()
  onTestFinished(() => socket.close())
  const hint = threadHint(bridge, bridge.runKeys.make('thread'))
  const words = shellWords(/ (reply MESSAGE_ID .*?) <</.exec(hint)?.[1] ?? '')
  const reply = (thread: string) =>
    testComputer().command(words, { input: 'Grüße\n', env: { T3CODE_THREAD_ID: thread } })
  expect((await reply('other')).stderr).toContain("That run key belongs to another thread's run")
  expect((await reply('thread')).stdout).toBe('Posted as Run in #general (message m).\n')
  await tell('stop_sharing')
  await tell('resume_sharing')
  expect((await reply('thread')).stderr).toContain("That isn't a run key this bridge holds")
  expect(post.mock.calls).toEqual([[{ threadRef: 'thread', replyTo: 'MESSAGE_ID', text: 'Grüße' }]])
})

it('takes a file of 50 MB, and none with a byte more', async () => {
  const folder = temporaryFolder()
  const describeWith = (size: number) => {
    writeFileSync(join(folder, 'big'), '')
    truncateSync(join(folder, 'big'), size)
    return describeRunFile('big', folder)
  }
  expect(await describeWith(52_428_800)).toMatchObject({ path: join(folder, 'big'), size: 52_428_800 })
  await expect(describeWith(52_428_801)).rejects.toThrow('big is 51 MB. A run sends files up to 50 MB')
})
