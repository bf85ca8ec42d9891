import { makeFunctionReference } from 'convex/server'
import { describe, expect, it, vi } from 'vitest'
import { acceptingRefusals } from './refusals'

const refused = { code: 'forbidden', message: 'Only admins can.' }
const save = makeFunctionReference<'mutation'>('notes:save')

describe('a mutation', () => {
  it('asks for refusals as values and throws them again', async () => {
    const mutation = vi.fn().mockResolvedValue({ refused: { ...refused, extra: 1 }, thrown: true })
    const call = acceptingRefusals({ mutation, onUpdate: vi.fn() }).mutation(save, { acceptsRefusals: false })
    await expect(call).rejects.toHaveProperty('data', refused)
    expect(mutation).toHaveBeenCalledWith(save, { acceptsRefusals: true })
  })

  it.each([{ refused }, { refused, thrown: 'true' }, { refused: { code: 7, message: 'x' }, thrown: true }, null])(
    'gives %j as its result',
    async (answer) => {
      const room = acceptingRefusals({ mutation: vi.fn().mockResolvedValue(answer), onUpdate: vi.fn() })
      expect(await room.mutation(save, {})).toEqual(answer)
    },
  )
})

it('a live query reports a refusal as an error and goes on afterwards', () => {
  const [onUpdate, results, errors] = [vi.fn(), vi.fn(), vi.fn()]
  const list = makeFunctionReference<'query'>('notes:list')
  acceptingRefusals({ mutation: vi.fn(), onUpdate }).onUpdate(list, {}, results, errors)
  const deliver = onUpdate.mock.calls[0]?.[2]
  deliver({ refused, thrown: true })
  deliver(['a'])
  expect(errors.mock.calls).toEqual([[expect.objectContaining({ data: refused })]])
  expect(results.mock.calls).toEqual([[['a']]])
})
