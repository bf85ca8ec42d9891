import { PassThrough } from 'node:stream'
import { expect, it, vi } from 'vitest'
import { onClosedOutput } from './closedOutput'

it('absorbs every error of its streams, and tells of the first', () => {
  const streams = [new PassThrough(), new PassThrough()]
  const onClosed = vi.fn()
  onClosedOutput(onClosed, streams)
  for (const stream of [...streams, ...streams]) stream.emit('error', new Error('EPIPE'))
  expect(onClosed).toHaveBeenCalledOnce()
})
