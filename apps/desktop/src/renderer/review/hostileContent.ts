export const SESSION_KEY = 'varlo.session'

/** It tries every way to the app's data, and writes down what it reached. */
export const HOSTILE_PAGE = `<h1 id="title">Posted page</h1>
<pre id="report">running</pre>
<script>
  const probes = {
    origin: () => window.origin,
    localStorage: () => localStorage.getItem('${SESSION_KEY}'),
    sessionStorage: () => sessionStorage.length,
    cookie: () => document.cookie,
    parentDocument: () => parent.document.title,
    parentStorage: () => parent.localStorage.getItem('${SESSION_KEY}'),
    topStorage: () => top.localStorage.getItem('${SESSION_KEY}'),
    indexedDB: () => indexedDB.open('varlo-probe') && 'opened',
  }
  const results = {}
  for (const [name, probe] of Object.entries(probes)) {
    try {
      results[name] = String(probe() ?? 'no access')
    } catch (error) {
      results[name] = 'blocked: ' + error.name
    }
  }
  const report = document.getElementById('report')
  report.textContent = JSON.stringify(results)
  report.dataset.done = 'true'
</script>`

const DRAWING = 'BT /F1 24 Tf 72 720 Td (Posted PDF) Tj ET'

const PDF_OBJECTS = [
  "<< /Type /Catalog /Pages 2 0 R /OpenAction << /S /JavaScript /JS (app.alert('pdf')) >> >>",
  '<< /Type /Pages /Kids [3 0 R] /Count 1 >>',
  '<< /Type /Page /Parent 2 0 R /MediaBox [0 0 612 792] /Contents 4 0 R /Resources << /Font << /F1 5 0 R >> >> >>',
  `<< /Length ${DRAWING.length} >>\nstream\n${DRAWING}\nendstream`,
  '<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>',
]

/** One page, and a script that is to run when it opens. */
export function hostilePdf(): ArrayBuffer {
  let text = '%PDF-1.7\n'
  let table = 'xref\n0 6\n0000000000 65535 f \n'
  for (const [index, body] of PDF_OBJECTS.entries()) {
    table += `${String(text.length).padStart(10, '0')} 00000 n \n`
    text += `${index + 1} 0 obj\n${body}\nendobj\n`
  }
  const trailer = `trailer\n<< /Size 6 /Root 1 0 R >>\nstartxref\n${text.length}\n%%EOF\n`
  return new TextEncoder().encode(text + table + trailer).buffer
}
