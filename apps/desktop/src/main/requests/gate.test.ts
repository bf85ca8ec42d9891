import { expect, it, vi } from 'vitest'
import { Gate } from './gate'

it("runs nothing for a stranger, and nothing that isn't offered for anyone", async () => {
  const work = vi.fn(() => 'done')
  const gate = new Gate({
    varlo: { requests: { list: work, act: work }, notes: { tell: work }, refusals: { list: [] } },
  })
  const call = (channel: string, fromAppWindow: boolean) => ({ channel, args: [1], fromAppWindow })

  expect(await gate.answer(call('varlo.list', false))).toEqual([])
  await expect(gate.answer(call('varlo.act', false))).rejects.toThrow('Not allowed')
  await expect(gate.answer(call('varlo.constructor', true))).rejects.toThrow('Not allowed')
  gate.takeNote(call('varlo.tell', false))
  expect(work).not.toHaveBeenCalled()

  expect(await gate.answer(call('varlo.act', true))).toBe('done')
  expect(work).toHaveBeenCalledWith(1)
})
