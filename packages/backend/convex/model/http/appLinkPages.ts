import { httpAction } from '../../_generated/server'
import { ANY_ORIGIN } from './answers'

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
  const page = `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<meta name="color-scheme" content="dark light">
<title>Varlo Roda</title>
<style>
  body { display: grid; place-content: center; justify-items: center; min-height: 90vh; font: 14px/1.5 system-ui, sans-serif }
  h1 { font-size: 18px; font-weight: 600 }
  a { padding: 8px 16px; border-radius: 6px; background: CanvasText; color: Canvas; font-weight: 600; text-decoration: none }
  p { opacity: 0.7 }
</style>
<h1>${title}</h1>
<a id="open">Open Varlo Roda</a>
<p>${hint}</p>
<script>
  const address = 'varlo-room://${kind}/' + location.hash.slice(1)
  document.getElementById('open').href = address
  if (location.hash.length > 1) location.href = address
</script>
</html>`
  return httpAction(
    async () => new Response(page, { headers: { ...ANY_ORIGIN, 'content-type': 'text/html; charset=utf-8' } }),
  )
}
