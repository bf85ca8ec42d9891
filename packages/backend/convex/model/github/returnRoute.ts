import type { Infer } from 'convex/values'
import { internal } from '../../_generated/api'
import { httpAction } from '../../_generated/server'
import { escapeHtml } from '../../lib/escapeHtml'
import { plainPage } from '../http/plainPage'
import { seal } from '../secrets'
import { failureText, userToken } from './client'
import type { vReturn } from './connects'
import { readOffers } from './installations'

/** It links nothing: whoever finished at GitHub need not be who started here. The page tells them who that was. */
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
  const returned = await readReturn(query)
  await ctx.runMutation(internal.github.offerAccounts, { connectId: started.connectId, returned })
  const lines =
    'cancelled' in returned
      ? [returned.cancelled]
      : [
          `${started.memberName} now chooses an account for ${started.teamName} in Settings, GitHub.`,
          "If that isn't you, revoke this App's authorization in your GitHub settings now.",
        ]
  return plainPage('Go back to Varlo Roda', lines.map((line) => `<p>${escapeHtml(line)}</p>`).join('\n'))
})

async function readReturn(query: URLSearchParams): Promise<Infer<typeof vReturn>> {
  const code = query.get('code')
  if (query.get('setup_action') === 'request') {
    return { cancelled: 'An owner of the organization must approve the App on GitHub first. Then connect again.' }
  }
  if (!code) return { cancelled: 'The connect was cancelled on GitHub.' }
  try {
    const token = await userToken(code)
    const { githubLogin, offers } = await readOffers(token, Number(query.get('installation_id')))
    if (offers.length === 0) return { cancelled: `The App isn't installed on any account of ${githubLogin}.` }
    return { githubLogin, offers, userToken: seal(token) }
  } catch (error) {
    return { cancelled: `${failureText(error)} Start again.` }
  }
}
