const FRAME_CSP = [
  "default-src 'none'",
  "script-src 'self' 'unsafe-inline' https:",
  "style-src 'unsafe-inline' https:",
  'img-src data: blob: https:',
  'font-src data: https:',
  'media-src data: blob: https:',
  'connect-src https:',
  "frame-src 'none'",
  "form-action 'none'",
  "base-uri 'none'",
].join('; ')

const FRAME_HTML = `<!doctype html>
<html>
  <head><meta charset="utf-8"><meta name="viewport" content="width=device-width, initial-scale=1"></head>
  <body style="margin: 0"><script src="frame.js"></script></body>
</html>`

// In a block, so that its names don't clash with those of the page that it writes.
const FRAME_SCRIPT = `{
  const LINE_GAP = 24
  const app = window.parent
  const tell = (message) => app.postMessage({ source: 'varlo-frame', ...message }, '*')
  const pixels = (length) => parseFloat(length) || 0

  // The scroll height is never less than the frame's own, so by it alone a frame could only grow.
  const pageHeight = () => {
    const { documentElement, body } = document
    const scrollHeight = Math.max(documentElement?.scrollHeight ?? 0, body?.scrollHeight ?? 0)
    if (!body || scrollHeight > innerHeight) return scrollHeight
    const content = document.createRange()
    content.selectNodeContents(body)
    let lowest = content.getBoundingClientRect().bottom
    for (const element of body.querySelectorAll('*')) {
      const { bottom, height } = element.getBoundingClientRect()
      if (height > 0) lowest = Math.max(lowest, bottom + pixels(getComputedStyle(element).marginBottom))
    }
    const { paddingBottom, marginBottom } = getComputedStyle(body)
    const needed = lowest + pixels(paddingBottom) + pixels(marginBottom)
    // No box shows the gap that a line leaves under a picture. Without it the frame would shrink and grow for ever.
    return needed < scrollHeight - LINE_GAP ? needed : scrollHeight
  }

  const report = () => tell({ type: 'height', height: Math.ceil(pageHeight()) })

  // The frame may go nowhere else, so following a link would leave an error in the page's place.
  const stay = (event) => {
    if (event.target.closest?.('a[href]:not([href^="#"], [href^="javascript:"])')) event.preventDefault()
  }

  const render = ({ source, data }) => {
    if (source !== app || data?.source !== 'varlo-room' || data.type !== 'render' || typeof data.html !== 'string') return
    removeEventListener('message', render)
    document.open()
    document.write(data.html)
    document.close()
    report()
    addEventListener('click', stay)
    addEventListener('load', report)
    new ResizeObserver(report).observe(document.documentElement)
    setInterval(report, 750)
  }

  addEventListener('message', render)
  tell({ type: 'ready' })
}`

const PAGE = { body: FRAME_HTML, type: 'text/html' }
const FILES = new Map([
  ['/', PAGE],
  ['/frame.html', PAGE],
  ['/frame.js', { body: FRAME_SCRIPT, type: 'text/javascript' }],
])

/** The empty page into which a posted page is written, and its script. Nothing for any other path. */
export function frameResponse(path: string): Response | undefined {
  const file = FILES.get(path)
  if (!file) return undefined
  const headers = {
    'content-type': `${file.type}; charset=utf-8`,
    'cache-control': 'no-store',
    'x-content-type-options': 'nosniff',
    'content-security-policy': FRAME_CSP,
  }
  return new Response(file.body, { headers })
}
