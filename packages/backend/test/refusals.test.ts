/*
 * Raises the same refusal after a read, a write or a scheduled call, and checks whether
 * answeringRefusals returns it as a value or throws it.
 */
import { expect, it } from 'vitest'
import { internal } from '../convex/_generated/api'
import type { MutationCtx } from '../convex/_generated/server'
import { answeringRefusals, refuse } from '../convex/model/functions/refuse'
import { openRoom } from '.'

const nonce = { hash: 'hash', expiresAt: 0 }

it.each<['answered' | 'thrown', string, (ctx: MutationCtx) => Promise<unknown>]>([
  ['answered', 'a read', (ctx) => ctx.db.query('cliNonces').collect()],
  ['thrown', 'a write', (ctx) => ctx.db.insert('cliNonces', nonce)],
  ['thrown', 'scheduling', (ctx) => ctx.scheduler.runAfter(0, internal.cliSignIn.start)],
])('a refusal is %s after %s, and nothing stays', async (how, _what, work) => {
  const room = await openRoom()
  const call = room.run((ctx) =>
    answeringRefusals(ctx as MutationCtx, async (ctx) => {
      await work(ctx)
      refuse('conflict', 'Too late.')
    }),
  )
  // After a mere read the refusal can come back as data. After an insert or a scheduled call it
  // has to throw, because throwing is what makes Convex roll a mutation back.
  if (how === 'answered') expect(await call).toMatchObject({ refused: { code: 'conflict' }, thrown: true })
  else await expect(call).rejects.toThrow('Too late.')
  expect(await room.run((ctx) => ctx.db.query('cliNonces').collect())).toEqual([])
})
