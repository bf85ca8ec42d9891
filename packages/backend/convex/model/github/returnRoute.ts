import type { Infer } from 'convex/values'
import { internal } from '../../_generated/api'
import { httpAction } from '../../_generated/server'
import { escapeHtml } from '../../lib/escapeHtml'
import { SEEN_OF_PULL_REQUESTS } from '../../lib/pullRequestWords'
import { plainPage } from '../http/plainPage'
import { hashCode, newCode, seal } from '../secrets'
import { failureText, userToken } from './client'
import type { vReturn } from './connects'
import { readOffers } from './installations'

/** It links nothing: whoever finished at GitHub need not be who started here. Only they see the page's code. */
export const returnRoute = httpAction(async (ctx, request): Promise<Response> => {
  const query = new URL(request.url).searchParams
  const started = await ctx.runMutation(internal.github.takeReturn, { state: query.get('state') ?? '' })
  if (!started) {
    return plainPage(
      'This connect has expired',
      '<p>Go back to Varlo Roda, and start again in Settings, GitHub.</p>',
      410,
    )
  }
  const code = newCode()
  const returned = await readReturn(query, hashCode(code))
  await ctx.runMutation(internal.github.offerAccounts, { connectId: started.connectId, returned })
  const body =
    'cancelled' in returned
      ? `<p>${escapeHtml(returned.cancelled)}</p>`
      : `<p>Enter this code in Settings, GitHub:</p>
<code>${code}</code>
<p>It lets ${escapeHtml(started.memberName)} connect your GitHub accounts to ${escapeHtml(started.teamName)}. Everyone there will see the names of the connected repos, and ${SEEN_OF_PULL_REQUESTS}.</p>
<p>Give it to nobody. If someone sent you the link that led here, close this page.</p>`
  return plainPage('Go back to Varlo Roda', body)
})

async function readReturn(query: URLSearchParams, codeHash: string): Promise<Infer<typeof vReturn>> {
  const code = query.get('code')
  if (query.get('setup_action') === 'request') {
    return { cancelled: 'An owner of the organization must approve the App on GitHub first. Then connect again.' }
  }
  if (!code) return { cancelled: 'The connect was cancelled on GitHub.' }
  try {
    const token = await userToken(code)
    const { githubLogin, offers } = await readOffers(token, Number(query.get('installation_id')))
    if (offers.length === 0) return { cancelled: `The App isn't installed on any account of ${githubLogin}.` }
    return { githubLogin, offers, codeHash, userToken: seal(token) }
  } catch (error) {
    return { cancelled: `${failureText(error)} Start again.` }
  }
}
