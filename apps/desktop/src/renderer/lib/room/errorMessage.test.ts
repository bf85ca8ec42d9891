/*
 * Checks the sentence shown for each kind of failure: a backend error, for one, loses its request
 * line, its `Uncaught RangeError:` and its stack.
 */
import { ConvexError } from 'convex/values'
import { expect, it } from 'vitest'
import { errorMessage } from './errorMessage'

it.each([
  [new ConvexError('Plain words.'), 'Plain words.'],
  [new Error('[Request ID: 1] Server Error\nUncaught RangeError: Too far.\n    at handler'), 'Too far.'],
  [new Error('No connection.'), 'No connection.'],
  ['a text that was thrown', 'Something went wrong. Try again.'],
])('words failure %#', (error, sentence) => {
  expect(errorMessage(error)).toBe(sentence)
})
