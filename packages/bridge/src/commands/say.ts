import { isatty } from 'node:tty'
import { textNote, textOfInput, withText } from '@varlo/protocol/answerForm'
import { isRecord } from '@varlo/protocol/isRecord'
import { readTextInput } from '@varlo/protocol/node/standardInput'
import { systemErrorCode } from '@varlo/protocol/node/systemErrorCode'
import { relayRequest } from '../codex/codexRelay'
import { describeRunFile, MESSAGE_FILES_MAX, TOO_MANY_FILES } from '../runPosts/runFiles'
import { terminalIdentity } from './inTerminal'
import { askBridge } from './runningBridge'
import { takeOption } from './words'

const USAGE = { say: 'say --in "#place"', reply: 'reply MESSAGE_ID' }
const RELAY_NOTE =
  "Codex's sandbox keeps this command from reaching the bridge, so this terminal's Codex hook posts the message when the command ends and says how it went:"

type Command = keyof typeof USAGE

export const say = (words: string[]) => post('say', words)
export const reply = (words: string[]) => post('reply', words)

async function post(command: Command, words: string[]): Promise<void> {
  const { proof, socketPath, paths, target, given, readsInput } = readWords(command, [...words])
  const text = readsInput ? textOfInput(await readTextInput()) : given
  if (!text.trim() && paths.length === 0) refuse(command, 'A message needs text or a file.')
  const files = await Promise.all(paths.map((path) => describeRunFile(path)))
  const message = { text, ...target, ...(files.length > 0 && { files }) }
  try {
    const answer = await askBridge({ type: 'say', ...proof, ...message }, socketPath)
    const { label, place, messageId } = isRecord(answer) ? answer : {}
    console.log(`Posted as ${label} in ${place} (message ${messageId}).${textNote(text)}`)
  } catch (error) {
    const secret = 'secret' in proof && isCodexSandbox(error) ? proof.secret : undefined
    if (!secret) throw error
    console.log(`${RELAY_NOTE}\n${relayRequest(secret, message)}`)
  }
}

function isCodexSandbox(error: unknown): boolean {
  return process.env.VARLO_CODEX_RELAY === '1' && ['EPERM', 'EACCES'].includes(systemErrorCode(error) ?? '')
}

function readWords(command: Command, words: string[]) {
  const option = (name: string) => {
    const value = takeOption(words, name)
    return value === '' ? refuse(command, `${name} needs a value.`) : value
  }
  const [key, socketPath] = [option('--key'), option('--socket')]
  const paths: string[] = []
  for (let path = option('--file'); path; path = option('--file')) paths.push(path)
  if (paths.length > MESSAGE_FILES_MAX) refuse(command, TOO_MANY_FILES)
  const asksForInput = words.includes('--stdin')
  if (asksForInput) words.splice(words.indexOf('--stdin'), 1)

  const proof = key ? { key, threadId: process.env.T3CODE_THREAD_ID } : terminalIdentity()
  if (!proof) {
    refuse(
      command,
      `varlo-bridge ${command} posts as a run on this machine: inside a terminal the bridge shares, or in a T3 Code thread with --key and --socket from the last lines of a message the run got.`,
    )
  }
  const target =
    command === 'say'
      ? { in: option('--in') ?? refuse(command, 'Say where to post.') }
      : { replyTo: words.shift() || refuse(command, 'Say which message to answer.') }
  const given = words.join(' ')
  // A loop such as `while read path` has the rest of its list there.
  const isWhole = given.trim() !== '' || paths.length > 0 || isatty(0)
  return { proof, socketPath, paths, target, given, readsInput: asksForInput || !isWhole }
}

function refuse(command: Command, why: string): never {
  const form = withText(`varlo-bridge ${USAGE[command]}`, process.platform === 'win32' ? 'powershell' : 'posix')
  throw new Error(
    `${why} Usage, with --file PATH for each file to send, beside which this text needs --stdin, and in a T3 Code thread also --key KEY --socket SOCKET:\n${form}`,
  )
}
