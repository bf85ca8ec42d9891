/*
 * Sends files through a bridge in both directions and checks which arrive, under what name, and
 * what the note says of the rest. The first two tests set one-time faults before the message goes
 * out, so that a failure that holds a message back can be told from one that costs a single file.
 * The two tables after them check file names and upload addresses without a bridge.
 */
import { expect, it } from 'vitest'
import type { Fault } from '../../../../../stand-ins/board/testing'
import { fromBoard, fromRoom, openBothSides, soon } from '../testing/bridged'
import { isSafeDirectUploadUrl, MIB, sanitizeAttachmentName } from './attachmentRules'

const PNG = Buffer.from('\x89PNG\r\n\x1a\n....', 'latin1')
const UNTYPED = 'application/octet-stream'

it("the board's files reach the room as what they are, and a note names those that can't", async () => {
  const { board, startBridge, roomMessages } = await openBothSides()
  const { errors } = await startBridge({ maxAttachmentBytes: 1.5 * MIB })
  const keep = board.posts.keepFile.bind(board.posts)
  const attachments = [
    keep('../photo.PNG', UNTYPED, PNG),
    keep('fake.png', UNTYPED, Buffer.from('<html>')),
    keep('logo.txt', 'image/svg+xml', Buffer.from('<svg/>')),
    keep('big.zip', UNTYPED, Buffer.alloc(2 * MIB)),
    keep('gone.txt', 'text/plain', PNG),
    ...Array.from({ length: 9 }, (_, index) => keep(`${index}.txt`, UNTYPED, PNG)),
  ]
  // This 503 is no Skip, so the first attempt ends at the second file and the whole message is
  // tried again. The 404 for the fifth file is therefore met on the second attempt, and costs that
  // file alone.
  board.failOnce(/attachments\/f2$/, { answer: 503 })
  board.failOnce(/attachments\/f5$/, { answer: 404 })
  const post = board.posts.post('Noor', { text: 'Look', attachments })
  for (const file of post.attachments) if (file.name === '0.txt') file.type = 'text/простой'
  await soon(roomMessages).toHaveLength(1)
  const [message] = await roomMessages()
  // Of the 14 files three are skipped for their own sake, which leaves 11. The tenth place goes to
  // 7.txt, so 8.txt is one too many.
  expect(message?.attachments).toHaveLength(10)
  expect(message?.attachments.slice(0, 2)).toMatchObject([
    { name: 'photo.PNG', kind: 'image' },
    { name: 'fake.png.bin', kind: 'file' },
  ])
  expect(message?.body).toBe(
    `${fromBoard('Look')}\n_(Skipped attachments: logo.txt — SVG images are refused by Varlo Roda; ` +
      'big.zip — exceeds max attachment size (1.5 MB); gone.txt — Board download refused (HTTP 404); ' +
      '8.txt — exceeds max 10 attachments per message)_',
  )
  expect(errors).toEqual(['Vercel Board GET /attachments/f2 failed (HTTP 503)'])
})

it("the room's files go up once, large ones by ticket, and a note names those that the board refuses", async () => {
  const { board, anasClient, channelId, startBridge, boardTexts } = await openBothSides()
  await startBridge()
  async function send(failing: RegExp, fault: Fault, files: Record<string, number>) {
    const before = boardTexts().length
    board.failOnce(failing, fault)
    const uploads = Object.entries(files).map(([name, size]) => anasClient.upload(Buffer.alloc(size, name), name))
    await anasClient.call('messages.post', { channelId, body: 'Here', attachments: await Promise.all(uploads) })
    await soon(boardTexts).toHaveLength(before + 1)
    return boardTexts().at(-1)
  }
  expect(await send(/POST \/messages/, { answer: 503 }, { 'ä b.zip': 4 * MIB, 'large.zip': 4 * MIB + 1 })).toBe(
    fromRoom('Here'),
  )
  // The post of the message failed once after its files had gone up. Exactly two entries show that
  // the repeat didn't upload them again. The second is one byte over what goes up in a single
  // request.
  expect([...board.posts.files.values()].map(({ name, size }) => [name, size])).toEqual([
    ['ä b.zip', 4 * MIB],
    ['large.zip', 4 * MIB + 1],
  ])
  // The fault strikes once, so b.txt is skipped because the first 501 settles it for the rest of
  // the message.
  expect(await send(/POST \/attachments/, { answer: 501 }, { 'a.txt': 1, 'b.txt': 1 })).toContain(
    'a.txt — Board does not support attachments; b.txt — Board does not support attachments',
  )
  expect(await send(/PUT/, { answer: 403 }, { 'c.zip': 5 * MIB })).toContain(
    '_(Skipped attachment: c.zip — Board blob store refused upload (HTTP 403))_',
  )
})

// Names end at 200 units. 196 letters and ".pdf" fill that exactly. After 195 letters and ".txt"
// one unit is left, and an emoji needs two, so none is kept.
it.each([
  [`${'a'.repeat(246)}.PDF`, `${'a'.repeat(196)}.pdf`],
  [`${'a'.repeat(195)}${'😀'.repeat(9)}.txt`, `${'a'.repeat(195)}.txt`],
  [`a.${'b'.repeat(250)}`, `a.${'b'.repeat(198)}`],
  ['C:\\files\\ \x07 ', 'attachment-0'],
])('a file name is cleaned, and cut between whole characters (%#)', (raw, name) => {
  expect(sanitizeAttachmentName(raw, 'attachment-0')).toBe(name)
})

it.each([
  ['https://store.example/x', true],
  ['http://board.example/x', true],
  ['http://169.254.169.254/x', false],
  ['file:///etc/x', false],
])('a ticket for %s is followed: %s', (url, isSafe) => {
  expect(isSafeDirectUploadUrl(url, 'http://board.example/api')).toBe(isSafe)
})
