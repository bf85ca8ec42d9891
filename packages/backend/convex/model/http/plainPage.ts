import { ANY_ORIGIN } from './answers'

/** The room's few pages for a person's browser. `title` and `body` are HTML. */
export function plainPage(title: string, body: string, status = 200): Response {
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
  code { font-size: 24px; letter-spacing: 2px; user-select: all }
  p { opacity: 0.7 }
</style>
<h1>${title}</h1>
${body}
</html>`
  return new Response(page, { status, headers: { ...ANY_ORIGIN, 'content-type': 'text/html; charset=utf-8' } })
}
