import type { Rolldown } from 'vite'

const PACKAGES = /[\\/]node_modules[\\/]/
const REACT = /[\\/]node_modules[\\/](react|react-dom|scheduler|use-sync-external-store)[\\/]/

/**
 * The window and its Inbox share their pieces with many views, so each would come in some fifty small files while the
 * person waits. This puts what the window starts with into three, which the browser reads side by side, and what the Inbox
 * needs beyond that into another.
 */
export function firstScripts(window: string, inbox: string, otherPages: string[]): Rolldown.CodeSplittingOptions {
  let parts: Record<'other' | 'window' | 'inbox', Set<string>> | undefined
  return {
    groups: [
      {
        name(id, graph) {
          parts ??= {
            other: reachedFrom(otherPages, graph),
            window: reachedFrom([window], graph),
            inbox: reachedFrom([inbox], graph),
          }
          if (parts.other.has(id)) return null
          if (parts.window.has(id)) return REACT.test(id) ? 'react' : PACKAGES.test(id) ? 'packages' : 'window'
          return parts.inbox.has(id) ? 'inbox' : null
        },
        debugName: 'first scripts',
        includeDependenciesRecursively: false,
      },
    ],
  }
}

/** Not through `import()`, which loads later. */
function reachedFrom(starts: string[], graph: Rolldown.ChunkingContext): Set<string> {
  const reached = new Set(starts)
  for (const id of reached) for (const imported of graph.getModuleInfo(id)?.importedIds ?? []) reached.add(imported)
  return reached
}
