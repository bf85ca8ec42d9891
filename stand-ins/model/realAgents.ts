import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { temporaryFolder } from '@varlo/bridge/testing/temporaryFolder'
import { startScriptedModel, type ToolCall } from './scriptedModel'

const OUR_PROGRAMS = fileURLToPath(new URL('../../node_modules/.bin', import.meta.url))
const MADE_UP_KEY = 'made-up-key-for-the-scripted-model'

export type RealHarness = keyof typeof AGENTS
type Place = { home: string; workspace: string; url: string; isTrusted: boolean }

const AGENTS = {
  'claude-code': {
    program: 'claude',
    /** What its screen shows once it takes a prompt. */
    readySign: '❯',
    shell: (command: string): ToolCall[] => [{ name: 'Bash', input: { command } }],
    shellWithApproval: (command: string): ToolCall[] => [{ name: 'Bash', input: { command } }],
    setUp: setUpClaude,
  },
  codex: {
    program: 'codex',
    readySign: 'scripted',
    shell: (cmd: string): ToolCall[] => [{ name: 'exec_command', input: { cmd, login: false } }],
    shellWithApproval: (cmd: string): ToolCall[] => [
      {
        name: 'exec_command',
        input: { cmd, login: false, sandbox_permissions: 'require_escalated', justification: 'May I?' },
      },
    ],
    setUp: setUpCodex,
  },
}

/** A fresh home and workspace for a published agent. `env` is all the environment that it may get. */
export async function realAgent(harness: RealHarness, { isTrusted = true } = {}) {
  const installed = process.env.VARLO_REAL_AGENTS
  if (!installed) throw new Error('Run this with `npm test -- --real`.')
  const [home, workspace, model] = [temporaryFolder(), temporaryFolder(), await startScriptedModel()]
  const { setUp, ...agent } = AGENTS[harness]
  // The folder of this Node may hold a copy of the agent that the computer already has.
  const bin = join(home, 'bin')
  mkdirSync(bin)
  symlinkSync(process.execPath, join(bin, 'node'))
  const env = {
    PATH: [installed, OUR_PROGRAMS, bin, '/usr/bin', '/bin'].join(delimiter),
    HOME: home,
    SHELL: '/bin/sh',
    TERM: 'xterm-256color',
    // Whatever it would still fetch from outside ends at the scripted model.
    HTTPS_PROXY: model.url,
    NO_PROXY: '127.0.0.1,localhost',
    ...setUp({ home, workspace, url: model.url, isTrusted }),
  }
  return { ...agent, env, home, workspace, model }
}

function setUpClaude({ home, workspace, url, isTrusted }: Place): Record<string, string> {
  const folder = join(home, 'claude')
  mkdirSync(folder)
  const state = {
    hasCompletedOnboarding: true,
    customApiKeyResponses: { approved: [MADE_UP_KEY.slice(-20)] },
    projects: { [workspace]: { hasTrustDialogAccepted: isTrusted } },
  }
  const permissions = { defaultMode: 'default', disableAutoMode: 'disable' }
  writeFileSync(join(folder, '.claude.json'), JSON.stringify(state))
  writeFileSync(join(folder, 'settings.json'), JSON.stringify({ permissions }))
  return {
    CLAUDE_CONFIG_DIR: folder,
    TMPDIR: home,
    ANTHROPIC_API_KEY: MADE_UP_KEY,
    ANTHROPIC_BASE_URL: url,
    CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
    DISABLE_TELEMETRY: '1',
    DISABLE_AUTOUPDATER: '1',
  }
}

function setUpCodex({ home, workspace, url, isTrusted }: Place): Record<string, string> {
  const folder = join(home, 'codex')
  mkdirSync(folder)
  const config = [
    'model = "scripted"',
    'model_provider = "s"',
    'check_for_update_on_startup = false',
    'analytics.enabled = false',
    'features = {daemon_auto_start=false, plugins=false, apps=false}',
    `model_providers.s = {name="s", base_url="${url}/v1", wire_api="responses", request_max_retries=0, stream_max_retries=0}`,
    ...(isTrusted ? [`projects."${workspace}".trust_level = "trusted"`] : []),
  ]
  writeFileSync(join(folder, 'config.toml'), config.join('\n'))
  return { CODEX_HOME: folder }
}
