import { setTimeout as realSleep } from 'node:timers/promises'
import { type Issuer, type IssuerTokens, oauthFailure, signInError } from './issuer'

const DEFAULT_INTERVAL_S = 5
const DEFAULT_LIFETIME_S = 600
const SLOW_DOWN_S = 5

export interface DeviceFlowOptions {
  say(text: string): void
  sleep?(ms: number): Promise<unknown>
}

/** The device authorization grant: the person enters a code elsewhere while this computer polls. */
export async function signInWithCode(
  issuer: Issuer,
  { say, sleep = realSleep }: DeviceFlowOptions,
): Promise<IssuerTokens> {
  const { deviceCode, instructions, intervalS: firstIntervalS, deadline } = await askForCode(issuer)
  say(`${instructions}.\nWaiting for you to approve it...\n`)
  const form = {
    grant_type: 'urn:ietf:params:oauth:grant-type:device_code',
    device_code: deviceCode,
    client_id: issuer.clientId,
  }
  let intervalS = firstIntervalS
  while (Date.now() < deadline) {
    await sleep(intervalS * 1000)
    const answer = await issuer.post(issuer.tokenEndpoint, form).catch(() => undefined)
    if (!answer) intervalS = Math.max(1, intervalS * 2)
    else if (answer.status === 200) return answer.body
    else if (answer.body.error === 'slow_down') intervalS += SLOW_DOWN_S
    else if (answer.body.error === 'access_denied') throw signInError('access_denied', 'Sign-in denied.')
    else if (answer.body.error === 'expired_token') break
    else if (answer.body.error !== 'authorization_pending') throw oauthFailure('Signing in with a code', answer)
  }
  throw signInError('expired_token', 'The sign-in code expired. Run `varlo login --device` again.')
}

async function askForCode({ deviceEndpoint, issuer, clientId, scopes, nonce, post }: Issuer) {
  if (!deviceEndpoint) {
    const message = `${issuer} doesn't offer sign-in with a code. Run \`varlo login\` without --device.`
    throw signInError('not_configured', message)
  }
  const answer = await post(deviceEndpoint, { client_id: clientId, scope: scopes, nonce })
  const { device_code, user_code, verification_uri, verification_uri_complete, interval, expires_in } = answer.body
  if (answer.status !== 200 || typeof device_code !== 'string' || !user_code || !verification_uri) {
    throw oauthFailure('Asking Clerk for a sign-in code', answer)
  }
  const shortcut = verification_uri_complete ? `\n(or open ${verification_uri_complete})` : ''
  return {
    deviceCode: device_code,
    instructions:
      `To sign in to Varlo Roda, open ${verification_uri} in a browser on any device ` +
      `and enter the code ${user_code}${shortcut}`,
    intervalS: typeof interval === 'number' ? interval : DEFAULT_INTERVAL_S,
    deadline: Date.now() + (typeof expires_in === 'number' ? expires_in : DEFAULT_LIFETIME_S) * 1000,
  }
}
