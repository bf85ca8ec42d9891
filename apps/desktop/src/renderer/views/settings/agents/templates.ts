/**
 * Lists agent templates as constant data, where `as const` keeps the literal strings from which
 * `Template` is derived.
 */
export const TEMPLATES = [
  {
    name: 'Notetaker',
    body: 'notetaker',
    color: 'sage',
    tool: 'notetaker',
    line: 'Joins calls, posts notes, and proposes tasks.',
  },
  {
    name: 'Deploy bot',
    body: 'deploy',
    color: 'blue',
    tool: 'deploy',
    line: 'Ships releases on request and reports status.',
  },
  {
    name: 'Release-notes writer',
    body: 'scribe',
    color: 'lilac',
    tool: 'scribe',
    line: 'Drafts release notes from merged work.',
  },
] as const

/**
 * Follows the list by itself when an entry changes.
 */
export type Template = (typeof TEMPLATES)[number]
