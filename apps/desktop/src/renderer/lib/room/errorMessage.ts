import { isRecord } from '@varlo/protocol'
import { ConvexError } from 'convex/values'

// How the backend reports an error thrown inside one of its functions, below a line about the request.
const UNCAUGHT = /Uncaught \w*Error: (.+)/

/** The sentence that a person reads for any failure. */
export function errorMessage(error: unknown): string {
  if (error instanceof ConvexError) {
    const data: unknown = error.data
    if (typeof data === 'string') return data
    if (isRecord(data) && typeof data.message === 'string') return data.message
  }
  if (error instanceof Error) return UNCAUGHT.exec(error.message)?.[1] ?? error.message
  return 'Something went wrong. Try again.'
}
