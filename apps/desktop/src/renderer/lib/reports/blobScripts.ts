import { log } from './log'

interface StackFrame {
  filename?: string
  abs_path?: string
  in_app?: boolean
}

interface ErrorReport {
  exception?: { values?: { stacktrace?: { frames?: StackFrame[] } }[] }
}

const SCRIPT_TYPE = /javascript|wasm|text\/plain|^$/
const STACK_PLACE = /((?:https?|varlo-room|file):\/\/[^\s)]+):\d+:\d+/

const blobOrigins = new Map<string, string>()
let isWatching = false

/** A script loaded from a `blob:` address has no source map, so we remember which bundle made it. */
export function watchBlobScripts(): void {
  if (isWatching || typeof URL.createObjectURL !== 'function') return
  isWatching = true
  const createAddress = URL.createObjectURL.bind(URL)
  URL.createObjectURL = (object) => {
    const address = createAddress(object)
    if (object instanceof Blob && SCRIPT_TYPE.test(object.type)) remember(address, object, new Error().stack)
    return address
  }
}

export function nameBlob(file: string): string {
  return file.startsWith('blob:') ? `app:///blob/${blobOrigins.get(file) ?? 'unknown'}` : file
}

export function nameBlobFrames<Report extends ErrorReport>(report: Report): Report {
  for (const frame of report.exception?.values?.flatMap((value) => value.stacktrace?.frames ?? []) ?? []) {
    for (const member of ['filename', 'abs_path'] as const) {
      const file = frame[member]
      if (!file?.startsWith('blob:')) continue
      frame[member] = nameBlob(file)
      frame.in_app = false
    }
  }
  return report
}

function remember(address: string, blob: Blob, stack = ''): void {
  const origin = callersBundle(stack) ?? 'unknown'
  blobOrigins.set(address, origin)
  log.debug('blob', 'script blob made', { origin, type: blob.type || 'none', bytes: blob.size })
}

/** The first two lines of the stack are its title and our own replacement. */
function callersBundle(stack: string): string | undefined {
  const address = STACK_PLACE.exec(stack.split('\n').slice(2).join('\n'))?.[1]
  return address && URL.canParse(address) ? new URL(address).pathname.slice(1) : undefined
}
