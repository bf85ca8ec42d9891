/*
 * Measures what a reader of a chat channel waits for: a post reaching another window, opening and
 * switching channels, scrolling back and typing. Channels are first filled through the backend,
 * and the real window is then driven and timed. In the long test the order matters: typing is
 * timed in the short channel first, then the scroll loads old messages into the long one, and
 * typing is timed again on top of those. Results go to `report`, which prints a missed target and
 * does not fail the test.
 */
import { api } from '@varlo/backend/api'
import type { Id } from '@varlo/backend/dataModel'
import type { Page } from 'playwright-core'
import { it } from 'vitest'
import { messageList, openChannel, openTeam, type Teammate } from '../apps/desktop/e2e/support'
import { percentile, report, timeEach } from './figures'
import { nextKey, timeToOpen, whenPainted } from './painting'

const MESSAGES = 10_000
const UNREAD = 300
const SCROLLED_BACK = 2000
const SCROLL_PX_PER_FRAME = 120
const ROUNDS = 7
const POSTS = 60

const BODIES = [
  'Island passes fail at checkout for anyone with two vehicles.',
  'On it.',
  'It prices only the **first** vehicle, so the total is short and the harbour refuses the booking. Three reports since last night, all from the early sailing, and `priceOf` is the only caller.',
  'In the quote:\n```\nconst fare = priceOf(pass, vehicles[0])\nreturn total(fare)\n```',
  'Left to do:\n- fare rules\n- the 5:40 sailing\n- release notes',
]

it('a post, from one window to another', async () => {
  const { ana, ben } = await openTeam(['Ana', 'Ben'])
  const channelId = await ana.mutation(api.channels.create, { name: 'ferry' })
  await fill([ana, ben], channelId, 100)
  for (const reader of [ana, ben]) await reader.mutation(api.channels.markRead, { channelId })
  const [box] = await Promise.all([openChannel(ana.page, 'ferry'), openChannel(ben.page, 'ferry')])

  const samples: number[] = []
  // Both watchers are in place before Enter is pressed, so neither the key nor a fast arrival in
  // the other window can be missed. The full stop keeps "Post 1." from being a part of "Post 10.".
  for (let post = 0; post < POSTS; post++) {
    await box.fill(`Post ${post}.`)
    const pressed = await nextKey(ana.page)
    const seen = await whenPainted(ben.page, '.row-list', `Post ${post}.`)
    await ana.page.keyboard.press('Enter')
    samples.push((await seen()) - (await pressed()).pressedAt)
  }
  const alone = await timeEach(POSTS, () => ana.mutation(api.messages.post, { channelId, body: 'Alone' }))
  const baseline = { name: "the room's answer to a post", value: percentile(alone, 95) }
  report({
    name: 'post to sight in another window, p95',
    value: percentile(samples, 95),
    unit: 'ms',
    atMost: 50,
    baseline,
  })
})

it('a long channel', async () => {
  const { ana, ben, cy } = await openTeam(['Ana'], { others: ['Ben', 'Cy'] })
  const { page } = ana
  const channelId = await ben.mutation(api.channels.create, { name: 'long' })
  const shortId = await ben.mutation(api.channels.create, { name: 'short' })
  // 9,700 messages come before the first unread one, then that one, 298 more and the last: 10,000
  // in all, of which 300 are unread.
  await fill([ben, cy], channelId, MESSAGES - UNREAD)
  const firstUnread = await ben.mutation(api.messages.post, { channelId, body: 'The first unread one' })
  await fill([ben, cy], channelId, UNREAD - 2)
  await ben.mutation(api.messages.post, { channelId, body: 'The end of the long one' })
  await fill([ben, cy], shortId, 60)
  await ben.mutation(api.messages.post, { channelId: shortId, body: 'The end of the short one' })
  await ana.mutation(api.channels.markRead, { channelId: shortId })
  await openChannel(page, 'short')

  const toShort = () => timeToOpen(page, 'short', 'The end of the short one')
  const opening: number[] = []
  // Opening clears the unread state, so each round sets it again from the same message. The click
  // waits until the sidebar shows it, and going back to the short channel makes the next opening a
  // real switch.
  for (let round = 0; round < ROUNDS; round++) {
    await ana.mutation(api.channels.markRead, { channelId })
    await ana.mutation(api.channels.markUnread, { channelId, from: firstUnread })
    await page.getByRole('button', { name: /^long.*unread/ }).waitFor()
    opening.push(await timeToOpen(page, 'long', 'The first unread one'))
    await toShort()
  }
  await ana.mutation(api.channels.markRead, { channelId })
  await page.getByRole('button', { name: 'long', exact: true }).waitFor()
  const switching: number[] = []
  for (let round = 0; round < ROUNDS; round++) {
    // Arguments run from left to right, so the long channel opens first and the short one after
    // it. Seven rounds give 14 samples.
    switching.push(await timeToOpen(page, 'long', 'The end of the long one'), await toShort())
  }
  const onePage = await timeEach(ROUNDS, () => ana.query(api.messages.list, { channelId, limit: 50 }))
  const shared = { unit: 'ms', baseline: { name: "the room's answer for one page", value: percentile(onePage, 50) } }
  report({ name: 'switching between two channels, slowest', value: Math.max(...switching), atMost: 100, ...shared })
  report({
    name: `opening 10,000 messages, ${UNREAD} unread, slowest`,
    value: Math.max(...opening),
    atMost: 300,
    ...shared,
  })

  // The last switch left the short channel open, so this is the baseline for typing with few
  // messages loaded.
  const typingInShort = await timeKeys(page)
  await timeToOpen(page, 'long', 'The end of the long one')
  const { frames, jump } = await scrollBack(page)
  const median = { name: 'the median frame', value: percentile(frames, 50) }
  report({
    name: 'scrolling back 2,000 messages, longest frame',
    value: Math.max(...frames),
    unit: 'ms',
    atMost: 50,
    baseline: median,
  })
  report({ name: 'scrolling back 2,000 messages, largest jump', value: jump, unit: 'px', atMost: 1 })
  report({
    name: 'a key to its letter, with 2,000 messages loaded, median',
    value: await timeKeys(page),
    unit: 'ms',
    atMost: 16,
    baseline: { name: 'in a short channel', value: typingInShort },
  })
})

/**
 * Posts exactly `count` messages. Each writer appears twice in the list, so two writers make four
 * loops that share one counter. The check and the increment happen with no await between them, so
 * no two loops take the same turn.
 */
async function fill(writers: Teammate[], channelId: Id<'channels'>, count: number): Promise<void> {
  let posted = 0
  const write = async (writer: Teammate) => {
    while (posted++ < count) {
      await writer.mutation(api.messages.post, { channelId, body: BODIES[posted % BODIES.length] ?? '' })
    }
  }
  await Promise.all([...writers, ...writers].map(write))
}

async function timeKeys(page: Page): Promise<number> {
  await page.getByRole('textbox', { name: 'Message' }).focus()
  const samples: number[] = []
  for (const letter of 'the harbour office would like this out') {
    // The watcher is set before the press, for every letter anew. Nothing here presses Enter, so
    // the text stays in the box and adds no message.
    const key = await nextKey(page)
    await page.keyboard.press(letter, { delay: 40 })
    samples.push((await key()).untilPainted)
  }
  return percentile(samples, 50)
}

/** Scrolls up a step at every frame. A jump is how far a message in sight moved beyond that step. */
function scrollBack(page: Page): Promise<{ frames: number[]; jump: number }> {
  return messageList(page).evaluate(
    async (list, { untilSeq, step }) => {
      const frames: number[] = []
      let jump = 0
      let frameAt = await new Promise(requestAnimationFrame)
      for (;;) {
        const { top } = list.getBoundingClientRect()
        const messages = [...list.querySelectorAll<HTMLElement>('[data-seq]')]
        // The first message whose top edge lies below the list's top edge. It can move a whole
        // step down and still be measured.
        const watched = messages.find((message) => message.getBoundingClientRect().top > top)
        // Ends once the watched message has a seq of 8,000 or lower (10,000 less 2,000), or when
        // no message is in sight.
        if (!watched || Number(watched.dataset.seq) <= untilSeq) return { frames, jump }
        // Near the top less than a full step is left: with 50 px above, the list moves 50 and not
        // 120. At 0 it stays put and the loop lets frames pass until there is more above.
        const scrolled = Math.min(step, list.scrollTop)
        // Must be read before the list scrolls. Scrolling up moves content down, so a bottom edge
        // at 300 is expected at 420 after a step of 120; finding it at 423 is a jump of 3.
        const expected = watched.getBoundingClientRect().bottom + scrolled
        list.scrollTop -= scrolled
        const now = await new Promise(requestAnimationFrame)
        frames.push(now - frameAt)
        frameAt = now
        jump = Math.max(jump, Math.abs(watched.getBoundingClientRect().bottom - expected))
      }
    },
    { untilSeq: MESSAGES - SCROLLED_BACK, step: SCROLL_PX_PER_FRAME },
  )
}
