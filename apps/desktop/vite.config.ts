import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import react from '@vitejs/plugin-react'
import { defineConfig } from 'vite'
import { firstScripts } from './firstScripts.ts'
import { preloadFirstView } from './preloadFirstView.ts'
import { trimWhiteboard, whiteboardFonts } from './whiteboardPlugin.ts'

const RENDERER = fileURLToPath(new URL('src/renderer', import.meta.url))
const WINDOW = join(RENDERER, 'index.html')
const INBOX = join(RENDERER, 'views/inbox/Inbox.tsx')

// The first versions that know `light-dark()`. For older ones it would be rewritten into a form that only
// follows the root's theme.
const BROWSERS = ['chrome123', 'firefox120', 'safari17.5']

/** The mode "review" builds the review pages, and every other mode the rest. */
export default defineConfig(({ mode }) => ({
  root: RENDERER,
  publicDir: false,
  plugins: [react(), trimWhiteboard(), whiteboardFonts(), preloadFirstView(WINDOW, INBOX)],
  optimizeDeps: { rolldownOptions: { plugins: [trimWhiteboard()] } },
  define: buildSettings(),
  build: {
    target: BROWSERS,
    modulePreload: { polyfill: false },
    reportCompressedSize: false,
    // The noise filter of calls, which loads only for a server of LiveKit Cloud, is that large.
    chunkSizeWarningLimit: 7000,
    rolldownOptions:
      mode === 'review'
        ? { input: pages(true) }
        : {
            input: pages(false),
            preserveEntrySignatures: 'allow-extension',
            output: {
              codeSplitting: firstScripts(
                WINDOW,
                INBOX,
                pages(false).filter((page) => page !== WINDOW),
              ),
            },
          },
  },
}))

/** Each `VARLO_BUILD_*` variable becomes a constant of the same name; one that isn't set stays undeclared. */
function buildSettings(): Record<string, string> {
  const settings = Object.entries(process.env).filter(([name]) => name.startsWith('VARLO_BUILD_'))
  return Object.fromEntries(settings.map(([name, value]) => [name, JSON.stringify(value)]))
}

function pages(forReview: boolean): string[] {
  return readdirSync(RENDERER)
    .filter((name) => name.endsWith('.html') && /(harness|sample)\.html$/.test(name) === forReview)
    .map((name) => join(RENDERER, name))
}
