import { describe, expect, it } from 'vitest'
import { api } from '../convex/_generated/api'
import { MINUTE_MS } from '../convex/lib/durations'
import { addAgentWithKey, joinSession, makeTeam, openRoom, refusalOf, signUp, uploadTo } from '.'

/** Ana, who has a team, and Bo, who has none, each with a run in one Pair. */
async function paired() {
  const room = await openRoom()
  const { teamId, ana } = await makeTeam(room, ['Ana'])
  const bo = await signUp(room, 'Bo')
  const anasRun = await joinSession(room, ana, { teamId })
  const bosRun = await joinSession(room, bo, { harness: 'codex' })
  const { code, pairId } = await anasRun.call('joined.pairCode')
  const entered = await bosRun.call('joined.pairJoin', { code: code.toLowerCase().replaceAll('-', ' ') })
  return { room, teamId, ana, bo, anasRun, bosRun, pairId, code, entered }
}

describe('a Pair', () => {
  it('carries messages and files between runs of different people, and shows neither side an id or address', async () => {
    const { room, teamId, ana, bo, anasRun, bosRun, pairId, code, entered } = await paired()
    expect(code).toMatch(/^[A-Z]+-\d{4}-[A-Z]+-\d{4}$/)
    expect(entered).toMatchObject({
      pairId,
      label: 'Codex (Bo)',
      runs: [{ label: 'Claude Code (Ana)' }, { you: true }],
    })
    const attachments = [await uploadTo(room, await anasRun.call('joined.attachUrl'), 'a.txt')]
    const { messageId } = await anasRun.call('joined.say', { in: 'pair', text: 'Hello', attachments })
    await bo.mutation(api.pairs.post, { pairId, text: 'Answer her' })
    expect((await bosRun.take()).messages).toMatchObject([
      { pairId, text: 'Hello', from: { name: 'Ana', run: 'Claude Code (Ana)' }, fromDriver: false, downloadable: true },
      { text: 'Answer her', from: { name: 'Bo' }, fromDriver: true },
    ])
    expect((await bosRun.call('joined.download', { messageId })).files).toMatchObject([{ name: 'a.txt' }])
    expect(await bosRun.call('joined.say', { replyTo: messageId, text: 'Hi' })).toMatchObject({
      place: 'the Pair of Ana and Bo',
    })
    expect(await anasRun.call('joined.waiting')).toEqual({ waiting: 2 })

    const seen = JSON.stringify([
      entered,
      await bo.query(api.pairs.list, {}),
      await bo.query(api.pairs.messages, { pairId }),
    ])
    const people = await room.run((ctx) => ctx.db.query('people').collect())
    const secrets = [teamId, ana.memberId, ana.email, anasRun.runId, '/files/', ...people.map(({ _id }) => _id)]
    expect(secrets.filter((secret) => seen.includes(secret))).toEqual([])
  })

  it('is not there for anyone outside it', async () => {
    const { room, bo, pairId } = await paired()
    const { messageId } = await bo.mutation(api.pairs.post, { pairId, text: 'hi' })
    const eve = await signUp(room, 'Eve')
    const evesRun = await joinSession(room, eve)
    const outcomes = [
      await refusalOf(eve.query(api.pairs.messages, { pairId })),
      await refusalOf(eve.mutation(api.pairs.code, { pairId })),
      await refusalOf(eve.mutation(api.pairs.end, { pairId })),
      (await evesRun.call('joined.say', { in: pairId, text: 'hi' })).code,
      (await evesRun.call('joined.say', { replyTo: messageId, text: 'hi' })).code,
      (await evesRun.call('joined.download', { messageId })).code,
      (await evesRun.call('joined.pairCode', { pairId })).code,
      (await evesRun.call('joined.pairResume', { pairId })).code,
    ]
    expect(new Set(outcomes)).toEqual(new Set(['not_found']))
  })

  it('takes an agent, which reads on from a number and posts once for a key', async () => {
    const { room, ana, bo, pairId } = await paired()
    const agent = await addAgentWithKey(room, ana, 'Lookout', ['pairs.join'])
    await agent.call('pairs.join', { code: (await bo.mutation(api.pairs.code, { pairId })).code })
    const { seq: afterSeq } = await bo.mutation(api.pairs.post, { pairId, text: 'one' })
    const post = { pairId, text: 'two', idempotencyKey: 'k' }
    expect(await agent.call('pairs.post', post)).toEqual(await agent.call('pairs.post', post))
    const { messages, seq } = await agent.call('pairs.messages', { pairId, afterSeq })
    expect(messages).toMatchObject([{ body: 'two', seq, from: { kind: 'agent', person: { name: 'Ana' } } }])
    expect(await agent.call('pairs.messages', { pairId, limit: 1 })).toEqual({ messages, seq })
    expect(await agent.call('pairs.end', { pairId })).toMatchObject({ code: 'forbidden' })
    expect((await bo.query(api.pairs.get, { pairId })).unread).toBe(1)
    for (const upTo of [seq + 1, afterSeq]) await bo.mutation(api.pairs.markRead, { pairId, seq: upTo })
    await ana.mutation(api.members.remove, { memberId: agent.memberId })
    expect(await bo.query(api.pairs.get, { pairId })).toMatchObject({ unread: 0, agents: [] })
  })

  it('counts on from messages that were numbered one by one', async () => {
    const { room, ana, bo, pairId } = await paired()
    for (const text of ['one', 'two']) await bo.mutation(api.pairs.post, { pairId, text })
    await room.run(async ({ db }) => {
      const messages = await db.query('pairMessages').collect()
      for (const [index, { _id }] of messages.entries()) await db.patch(_id, { seq: index + 1, number: undefined })
      await db.patch(pairId, { seq: 2, posted: undefined })
      for (const { _id } of await db.query('pairPeople').collect()) await db.patch(_id, { readSeq: 1 })
    })
    expect((await ana.query(api.pairs.get, { pairId })).unread).toBe(1)
    await bo.mutation(api.pairs.post, { pairId, text: 'three' })
    const { messages } = await ana.query(api.pairs.messages, { pairId, afterSeq: 2 })
    expect(messages).toMatchObject([{ body: 'three', number: 3 }])
    expect((await ana.query(api.pairs.get, { pairId })).unread).toBe(2)
  })

  it('hands a run that hears only its driver nothing from the other side', async () => {
    const { ana, bo, anasRun, pairId } = await paired()
    await ana.mutation(api.runs.setHears, { runId: anasRun.runId, hears: 'driver' })
    for (const person of [bo, ana]) await person.mutation(api.pairs.post, { pairId, text: person.name })
    expect((await anasRun.take()).messages).toMatchObject([{ text: 'Ana' }])
  })

  it('keeps what still waits from the run of a person who has left, and not from the others', async () => {
    const { ana, bo, anasRun, bosRun, pairId } = await paired()
    for (const person of [ana, bo]) await person.mutation(api.pairs.post, { pairId, text: `From ${person.name}` })
    const listed = async () => JSON.stringify(await ana.query(api.runs.inbox, { runId: anasRun.runId }))
    expect(await listed()).toContain('From Bo')
    await ana.mutation(api.pairs.leave, { pairId })
    expect(await listed()).not.toMatch(/From|the Pair/)
    expect((await anasRun.take()).messages).toEqual([])
    expect((await bosRun.take()).messages).toMatchObject([{ text: 'From Ana' }, { text: 'From Bo' }])
  })

  it('names the runs whose inbox is full', async () => {
    const { bo, anasRun, pairId } = await paired()
    for (let count = 0; count < 200; count++) await anasRun.call('joined.say', { in: 'pair', text: 'more' })
    expect(await bo.mutation(api.pairs.post, { pairId, text: 'hi' })).toMatchObject({
      notDelivered: ['Codex (Bo)'],
    })
  })

  it('lets a later run of the same person back in, until too few people are left', async () => {
    const { ana, bo, anasRun, bosRun, pairId } = await paired()
    await bosRun.call('joined.leave', { reason: 'session_ended' })
    expect((await bo.query(api.pairs.get, { pairId })).runs).toHaveLength(1)
    const next = await bosRun.join()
    expect(await next.call('joined.pairResume')).toMatchObject({ pairId, runs: { length: 2 } })
    const second = await next.call('joined.pairCode', { new: true })
    expect((await next.call('joined.say', { in: 'pair', text: 'hi' })).message).toBe(
      `This run is in several Pairs. Name one: ${pairId}, ${second.pairId}.`,
    )

    const { code } = await ana.mutation(api.pairs.code, { pairId })
    await bo.mutation(api.pairs.leave, { pairId })
    expect(await ana.query(api.pairs.get, { pairId })).toMatchObject({ endReason: 'too_few_people', runs: [] })
    expect(await refusalOf(ana.mutation(api.pairs.post, { pairId, text: 'hi' }))).toBe('conflict')
    expect(await anasRun.call('joined.pairResume')).toMatchObject({ code: 'not_found' })
    expect(await bo.mutation(api.pairs.join, { code })).toMatchObject({ refused: { code: 'not_found' } })
  })
})

it('a pair code works once and for ten minutes, and ten wrong ones shut a person out for as long', async () => {
  const { room, ana, pairId, code: used } = await paired()
  const eve = await signUp(room, 'Eve')
  const newCode = async () => (await ana.mutation(api.pairs.code, { pairId })).code
  const attempt = (code: string) => eve.mutation(api.pairs.join, { code })
  const expired = await newCode()
  await room.advance(10 * MINUTE_MS)
  for (const code of [used, expired, ...Array(7).fill('WRONG')]) {
    expect(await attempt(code)).toEqual({ refused: { code: 'not_found', message: expect.any(String) } })
  }
  const evesRun = await joinSession(room, eve)
  expect((await evesRun.call('joined.pairJoin', { code: 'WRONG' })).message).toContain('for 10 minutes')
  await room.advance(9 * MINUTE_MS)
  const code = await newCode()
  expect(await attempt(code)).toMatchObject({ refused: { message: expect.stringContaining('for 1 more minute.') } })
  await room.advance(MINUTE_MS)
  expect(await attempt(code)).toEqual({ pairId })
})
