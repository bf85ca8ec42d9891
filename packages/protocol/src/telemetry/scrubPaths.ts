/*
 * Takes the home folder, and with it the user's name, out of the paths in stack frames and debug
 * images. Both go through `withShortPaths`, which changes the named path fields and copies the
 * others.
 */
import { fieldsOf } from '../foreignValues'
import { isRecord } from '../isRecord'
import { type Fields, mapFields, onlyFields } from './fields'

const FRAME_PATHS = ['filename', 'abs_path']
const FRAME_KEEP = [
  ...FRAME_PATHS,
  ...['function', 'module', 'lineno', 'colno', 'in_app', 'platform', 'debug_id', 'instruction_addr'],
]

/** The result stays an absolute path or URL: a frame that starts with a bare `~` is not paired with its source map. */
export function shortenPath(value: unknown, home?: string): unknown {
  if (typeof value !== 'string' || !home || home.length < 2) return value
  if (value.startsWith(home)) return `app:///~${value.slice(home.length).replaceAll('\\', '/')}`
  return value.replaceAll(home, '/~')
}

export function scrubFrames(frames: unknown, home?: string): Fields[] | undefined {
  if (!Array.isArray(frames)) return undefined
  return frames.map((frame) => withShortPaths(onlyFields(frame, FRAME_KEEP), FRAME_PATHS, home))
}

export function scrubDebugMeta(debugMeta: unknown, home?: string): unknown {
  if (!isRecord(debugMeta) || !Array.isArray(debugMeta.images)) return debugMeta
  return { images: debugMeta.images.map((image) => withShortPaths(fieldsOf(image), ['code_file'], home)) }
}

function withShortPaths(fields: Fields, pathNames: string[], home?: string): Fields {
  return mapFields(fields, (value, name) => (pathNames.includes(name) ? shortenPath(value, home) : value))
}
