import { spawnSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'

/** The settings of a session: paths, or JSON text from `--settings`. */
export function settingsOf({ settings, sources }) {
  const places = {
    // Never the real home folder: a test must not run a developer's own hooks.
    user: process.env.CLAUDE_CONFIG_DIR && join(process.env.CLAUDE_CONFIG_DIR, 'settings.json'),
    project: join(process.cwd(), '.claude', 'settings.json'),
    local: join(repositoryRoot() ?? process.cwd(), '.claude', 'settings.local.json'),
  }
  return [...sources.map((source) => places[source]), settings].filter(Boolean)
}

/** Read afresh for every event, since a running session picks up changed files. Equal hooks run once. */
export function hooksFor(allSettings, event, subject) {
  const hooks = allSettings
    .flatMap((settings) => read(settings).hooks?.[event] ?? [])
    .filter(({ matcher }) => !matcher || matcher === '*' || new RegExp(`^(?:${matcher})$`).test(subject ?? ''))
    .flatMap((group) => group.hooks)
    .filter((hook) => hook.type === 'command')
  return [...new Map(hooks.map((hook) => [JSON.stringify([hook.command, hook.args]), hook])).values()]
}

function repositoryRoot() {
  const git = spawnSync('git', ['rev-parse', '--path-format=absolute', '--git-common-dir'], { encoding: 'utf8' })
  const folder = git.stdout?.trim() ?? ''
  return basename(folder) === '.git' ? dirname(folder) : undefined
}

function read(settings) {
  if (settings.trimStart().startsWith('{')) return JSON.parse(settings)
  // Half a file ends the stand-in with a parse error: that is a fault of whoever wrote it.
  return existsSync(settings) ? JSON.parse(readFileSync(settings, 'utf8').trim() || '{}') : {}
}
