import { expect, it, vi } from 'vitest'

it('asks the room once ahead, and again after that failed', async () => {
  const room = vi.fn().mockRejectedValueOnce(new Error('The disk is full.')).mockResolvedValue({ url: 'ws://room' })
  vi.stubGlobal('varloSignIn', { room, session: async () => null, token: async () => null })
  const { localSignIn } = await import('./localSignIn')
  const both = [localSignIn?.room(), localSignIn?.room()]
  for (const asked of both) await expect(asked).rejects.toThrow('The disk is full.')
  expect(room).toHaveBeenCalledTimes(1)
  expect(await localSignIn?.room()).toEqual({ url: 'ws://room' })
})
