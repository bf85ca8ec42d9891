import { jwtVerify } from 'jose'
import { internal } from '../../_generated/api'
import { refuse } from '../functions/refuse'
import { jsonRoute, readJsonBody } from './answers'
import { accountOf, issuerKeys, textClaim } from './issuer'

const SCOPES = 'openid profile email'

export const startSignInRoute = jsonRoute(async (ctx) => {
  const { issuer, clientId } = signInService()
  const nonce: string = await ctx.runMutation(internal.cliSignIn.start, {})
  return { ok: true, result: { issuer, clientId, scopes: SCOPES, nonce } }
})

export const finishSignInRoute = jsonRoute(async (ctx, request) => {
  const { issuer, clientId } = signInService()
  const { idToken, name } = await readJsonBody(request)
  if (typeof idToken !== 'string' || typeof name !== 'string') refuse('invalid', 'Send idToken and name as texts.')
  const keys = await issuerKeys(issuer)
  const checks = { issuer, audience: clientId, requiredClaims: ['sub', 'exp'] }
  const { payload } = await jwtVerify(idToken, keys, checks).catch(refuseSignIn)
  const nonce = textClaim(payload.nonce) ?? refuseSignIn()
  const made = await ctx.runMutation(internal.cliSignIn.finish, { nonce, name, account: accountOf(payload) })
  return { ok: true, result: made ?? refuseSignIn() }
})

function signInService() {
  const { CLI_SIGN_IN_ISSUER: issuer, CLI_SIGN_IN_CLIENT_ID: clientId } = process.env
  if (issuer && clientId) return { issuer, clientId }
  return refuse(
    'not_found',
    'This room has no browser sign-in. An agent needs a key from whoever added it, in VARLO_AGENT_KEY; a person on ' +
      'its computer says who they are: varlo login --email ana@example.com.',
  )
}

function refuseSignIn(): never {
  return refuse('unauthenticated', "This sign-in can't be used. Run varlo login again.")
}
