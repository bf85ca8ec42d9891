import { markAddresses, redact, redactEnv } from './redact'

export const MESSAGE_REMOVED = '(message not sent)'
const TEMPLATE_LIMIT = 300

/** The script engine writes their messages, and speaks only of code. */
const ENGINE_ERRORS = ['TypeError', 'RangeError', 'ReferenceError', 'SyntaxError', 'URIError', 'EvalError']
const ERROR_LABEL = /^(?:Uncaught )?(?:CompileError|LinkError|RuntimeError|Error): /

/** Templates of messages that libraries, the platform and our calls write about code, never about content. */
const SAFE_MESSAGES = [
  /^WebAssembly\.\w+\(\): Compiling or instantiating WebAssembly module violates the following Content Security policy directive because <q> is not an allowed source of script in the following Content Security Policy directive: <q>.{0,40}$/,
  /^WebAssembly\.\w+\(\): .{0,160}$/,
  /^(?:LiveKit-)?Krisp\b.{0,160}$/i,
  /^Could not enable plugin, .{0,120}$/,
  /^(?:could not establish (?:pc|signal) connection|Client initiated disconnect|connection timeout|(?:zozu|room) connection has been cancelled|Abort connection attempt|publishing rejected|cannot publish track when not connected|already connecting)\b.{0,80}$/i,
  /^(?:Permission denied|Permission dismissed|Requested device not found|Could not start (?:video|audio) source|Device in use|The request is not allowed by the user agent or the platform in the current context|Starting (?:videoinput|audioinput) failed)\b.{0,80}$/i,
  /^The (?:microphone|camera|screen capture) didn't open within <n> seconds\.$/,
  /^No (?:microphone|camera) was opened\.$/,
  /^No picture came from the screen\.$/,
  /^(?:Failed to fetch|Load failed|The operation was aborted\.|signal is aborted without reason|The user aborted a request\.)$/,
  /^WebSocket (?:connection|closed|is already in CLOSING or CLOSED state).{0,80}$/,
  /^Unable to load a worklet's module\.$/,
  /^\[CONVEX [A-Z]\(.{0,80}\)\] (?:Connection lost while action was in flight|Server Error)$/,
]

/** What may be sent of an error's message. No `envValues` means that this process can't see its environment. */
export function safeMessage(type: string, message: string, envValues?: readonly string[]): string {
  const text = redactEnv(message, envValues ?? [])
  if (ENGINE_ERRORS.includes(type)) return redact(text, envValues)
  const bare = text.replace(ERROR_LABEL, '')
  const template = templateOf(bare)
  if (!SAFE_MESSAGES.some((pattern) => pattern.test(template))) return MESSAGE_REMOVED
  // A template made blind could keep a piece of an environment value that no later rule recognises.
  if (!envValues && template !== singleSpaced(bare)) return MESSAGE_REMOVED
  return redact(template, envValues)
}

export function templateOf(message: string): string {
  const withoutUrls = message
    .replace(/"[^"]*"|'[^']*'|`[^`]*`/g, '<q>')
    .replace(/(?<![\w+.-])([\d_+.-]*)[a-z][\w+.-]*:\/\/[^\s"']+/gi, '$1<url>')
  const shape = markAddresses(withoutUrls, '<email>')
    .replace(/\b[0-9a-f]{8,}\b|\b[\w-]{24,}\b/g, '<id>')
    .replace(/\b\d+(?:\.\d+)?\b/g, '<n>')
  return singleSpaced(shape).slice(0, TEMPLATE_LIMIT)
}

function singleSpaced(text: string): string {
  return text.replace(/\s{2,}|[^\S ]/g, ' ').trim()
}
