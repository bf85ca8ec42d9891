import { httpAction } from '../../_generated/server'
import { plainPage } from './plainPage'

export const invitePage = appLinkPage(
  'invite',
  "You're invited to a team",
  "If the app doesn't open, paste the token after the # into it.",
)
export const openPage = appLinkPage(
  'open',
  'This link opens in the app',
  'If nothing happens, start the app and try again.',
)

/** What follows the "#" never reaches a server, so the page itself hands it to the app. */
function appLinkPage(kind: 'invite' | 'open', title: string, hint: string) {
  const body = `<a id="open">Open Varlo Roda</a>
<p>${hint}</p>
<script>
  const address = 'varlo-room://${kind}/' + location.hash.slice(1)
  document.getElementById('open').href = address
  if (location.hash.length > 1) location.href = address
</script>`
  return httpAction(async () => plainPage(title, body))
}
