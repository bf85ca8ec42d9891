import { refuse } from '../functions/refuse'
import { isAgentAddress } from '../outbound/addressRules'
import { seal } from '../secrets'

const HEADER_VALUE = /^[\x20-\x7e]{1,8000}$/
const HINT_LENGTH = 4

export function requireAgentAddress(typed: string): string {
  const address = typed.trim()
  return isAgentAddress(address) ? address : refuse('invalid', 'Use an https address.')
}

/** For a token that the room sends on. The whole team reads the hint, so that of a short token tells nothing. */
export function sealToken(typed: string, whenBlank: string): { sealed: string; hint: string } {
  const token = typed.trim()
  if (!token) refuse('invalid', whenBlank)
  if (!HEADER_VALUE.test(token)) refuse('invalid', "That can't be sent in a header. Paste it again, on one line.")
  return { sealed: seal(token), hint: token.length >= 3 * HINT_LENGTH ? token.slice(-HINT_LENGTH) : '••••' }
}
