const OSC = /\x1b\][^\x07\x1b]*(?:\x07|\x1b\\)/g
const CSI = /\x1b\[[0-?]*[ -/]*[@-~]/g
// With the three-byte forms: most programs end a colour with ESC ( B, which would leave "(B" in the line.
const ESC = /\x1b[ -/]*[0-Z\\-~]/g
const CONTROL = /[\x00-\x08\x0b-\x1f\x7f]/g

/** "~/app $", "root#". */
const PROMPT = /^\S{0,60} ?[$%#>]\s*$/
/** A harness's own question. */
const QUESTION = /^[?✻>]\s/
/** A prompt with the command that was typed at it. */
const PROMPT_ECHO = /^[~/]\S*\s+\S+$/
/** "codex> ". */
const HARNESS_PREFIX = /^[a-z][\w-]*>\s+/i
const BULLET = /^[●⎿•*✓✗]\s+/

/** The last lines that a terminal printed, as plain text. */
export function outputTail(texts: readonly string[], count = 3): string[] {
  const plain = texts.join('').replace(OSC, '').replace(CSI, '').replace(ESC, '')
  const lines = plain.split('\n').map(asLastWritten).filter(Boolean)
  return lines.slice(Math.max(0, lines.length - count))
}

/** A working run's last line, unless that only waits for input. */
export function currentStep(lines: readonly string[] = []): string | undefined {
  const line = lines.at(-1)?.trim()
  return !line || PROMPT.test(line) || QUESTION.test(line) ? undefined : line
}

/** What a run last said that it does, without the harness's own marks. */
export function stepLine(lines: readonly string[] = []): string | undefined {
  const line = dropTrailingPrompts(lines).at(-1)?.trim()
  if (!line || QUESTION.test(line) || PROMPT_ECHO.test(line)) return undefined
  return line.replace(BULLET, '').replace(HARNESS_PREFIX, '')
}

export function dropTrailingPrompts(lines: readonly string[]): string[] {
  return lines.slice(0, lines.findLastIndex((line) => !PROMPT.test(line.trim())) + 1)
}

// What follows a carriage return is written over what came before it.
function asLastWritten(line: string): string {
  return (line.split('\r').findLast(Boolean) ?? '').replace(CONTROL, '').trimEnd()
}
