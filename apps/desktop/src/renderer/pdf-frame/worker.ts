import { GlobalWorkerOptions } from 'pdfjs-dist/legacy/build/pdf.mjs'
import workerText from 'pdfjs-dist/legacy/build/pdf.worker.min.mjs?raw'
import workerAddress from 'pdfjs-dist/legacy/build/pdf.worker.min.mjs?url'

const EXPORT = /export\s*\{\s*WorkerMessageHandler\s*\}\s*;?\s*$/

/** In a page without an origin a worker doesn't start as a module, so the renderer's is made a classic script. */
export function startWorker(): void {
  // Where no worker starts, the renderer loads this and parses on the page's own thread.
  GlobalWorkerOptions.workerSrc = workerAddress
  const [program = '', afterExport] = workerText.split(EXPORT)
  if (afterExport === undefined) return
  const script = program.replaceAll('import.meta.url', 'self.location.href')
  try {
    GlobalWorkerOptions.workerPort = new Worker(URL.createObjectURL(new Blob([script], { type: 'text/javascript' })))
  } catch {
    // See above.
  }
}
