import { runProgram } from './commands/program'
import { atSeparator } from './commands/words'

type Command = (words: string[]) => Promise<void>

/** Each command loads only when it is asked for. The hooks are in `bin.ts`. */
const COMMANDS: Record<string, () => Promise<Command>> = {
  pair: async () => (await import('./commands/pair')).pair,
  run: async () => (await import('./commands/run')).run,
  service: async () => (await import('./commands/service')).service,
  share: async () => (await import('./commands/share')).share,
  codex: async () => (await import('./commands/codex')).codex,
  inbox: async () => (await import('./commands/inbox')).inbox,
  say: async () => (await import('./commands/say')).say,
  reply: async () => (await import('./commands/say')).reply,
  limits: async () => (await import('./commands/limits')).limits,
  't3-pair': async () => (await import('./commands/t3')).t3Pair,
  't3-threads': async () => (await import('./commands/t3')).t3Threads,
  't3-share': async () => (await import('./commands/t3')).t3Share,
  't3-unshare': async () => (await import('./commands/t3')).t3Unshare,
  'stop-sharing': async () => (await import('./commands/stopSharing')).stopSharing,
  unlink: async () => (await import('./commands/unlink')).unlink,
  'vud-open': async () => (await import('./commands/vud')).vudOpen,
  'vud-tabs': async () => (await import('./commands/vud')).vudTabs,
  'share-vud': async () => (await import('./commands/vud')).shareVud,
  'unshare-vud': async () => (await import('./commands/vud')).unshareVud,
  'vud-host': async () => (await import('./commands/vudHost')).vudHost,
}

/** These must work whatever `bridge.json` holds. Any other stops at an unreadable one, before it has changed anything. */
const AGENT_COMMANDS = ['codex', 'inbox', 'say', 'reply', 'vud-host', 'vud-open']

const USAGE = [
  'pair <code> --url <url>',
  'service install [--no-linger]',
  'service uninstall',
  'service status',
  't3-pair [--url <t3 url>] [--token <pairing token>] [--base-dir <t3 data dir>]',
  'run',
  'share [-- cmd]',
  'codex [ARGS]',
  'codex -- PROGRAM [ARGS]',
  'hook <event>',
  'codex-hook <event>',
  'inbox --wait',
  'say [--key K --socket S] --in <place> <text>',
  'reply [--key K --socket S] <messageId> <text>',
  'limits [--most-open-access watch|suggest|drive|open --slots N --longest-profile-ms N]',
  't3-threads',
  't3-share <thread id>...',
  't3-unshare <thread id>...',
  'stop-sharing',
  'unlink',
  'vud-open [--session S] [--cwd DIR] [--title T] [-- cmd]',
  'vud-tabs',
  'share-vud <tab> [--access level]',
  'unshare-vud <tab>',
  'vud-host [--command C | -- cmd]',
]

export function runCommandLine(name: string, words: string[]): Promise<void> {
  return runProgram(async () => {
    if (!AGENT_COMMANDS.includes(name)) await checkConfig()
    const command = Object.hasOwn(COMMANDS, name) && !asksForHelp(name, words) ? await COMMANDS[name]?.() : undefined
    if (command) return command(words)
    const own = USAGE.filter((usage) => usage.split(' ')[0] === name)
    console.log(`Usage: varlo-bridge ${(own.length > 0 ? own : USAGE).join(' | ')}`)
  })
}

/** An agent's texts and Codex's own options are none of ours. */
function asksForHelp(name: string, words: string[]): boolean {
  return !AGENT_COMMANDS.includes(name) && atSeparator(words).own.some((word) => word === '--help' || word === '-h')
}

async function checkConfig(): Promise<void> {
  const { bridgeHome, loadConfig } = await import('./config')
  await loadConfig(bridgeHome())
}
