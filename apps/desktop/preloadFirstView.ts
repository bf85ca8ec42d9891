import type { Plugin } from 'vite'

/** The window learns only from its own scripts that it needs these. So its page names the first view's files beside them. */
export function preloadFirstView(window: string, view: string): Plugin {
  return {
    name: 'preload-first-view',
    transformIndexHtml: {
      order: 'post',
      handler(_page, { filename, bundle = {} }) {
        if (filename !== window) return []
        const script = Object.values(bundle).find((file) => file.type === 'chunk' && file.moduleIds.includes(view))
        if (script?.type !== 'chunk') return []
        const link = (rel: string, file: string) => ({
          tag: 'link',
          injectTo: 'head' as const,
          attrs: { rel, crossorigin: true, href: `/${file}` },
        })
        // The window's scripts run only once every stylesheet is there.
        return [
          ...[...(script.viteMetadata?.importedCss ?? [])].map((file) => link('stylesheet', file)),
          link('modulepreload', script.fileName),
        ]
      },
    },
  }
}
