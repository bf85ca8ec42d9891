// What Codex 0.166.0 makes of its command line.

const SUBCOMMANDS = (
  'agents exec e review login logout mcp plugin app-server remote-control app completion update doctor sandbox debug ' +
  'apply a resume queue archive delete migrate-rollouts migrate-nfs-db unarchive fork cloud exec-server features help'
).split(' ')
const SESSION_SUBCOMMANDS = ['resume', 'fork']
const VALUED = (
  '-c --config --enable --disable --remote --remote-auth-token-env -i --image -m --model --local-provider -p ' +
  '--profile -s --sandbox -C --cd --add-dir -a --ask-for-approval'
).split(' ')
const SERVER_OPTIONS = ['-c', '--config', '--enable', '--disable']
const WITHOUT_SESSION = ['-h', '--help', '-V', '--version']
const REFUSED_BESIDE_REMOTE = ['--add-dir', '--worktree', '--cloud']
/** A resumed or forked session on a server of its own takes no new permissions. */
const PERMISSION_OPTIONS = [
  '-a',
  '--ask-for-approval',
  '-s',
  '--sandbox',
  '--approve-for-me',
  '--dangerously-bypass-approvals-and-sandbox',
  '--yolo',
]

/** An option with its value, however it was joined on; or a word that is no option. */
type Argument = { name: string; value?: string; words: string[] }

/** Whether these arguments open a session at all, and name no server for it. */
export function codexRunsOwnServer(args: string[]): boolean {
  if (args.some((word) => word === '--no-daemon' || word === '--remote' || word.startsWith('--remote='))) return false
  const deciding = readArguments(args).find(({ name }) => WITHOUT_SESSION.includes(name) || !name.startsWith('-'))?.name
  if (deciding === undefined || SESSION_SUBCOMMANDS.includes(deciding)) return true
  return !WITHOUT_SESSION.includes(deciding) && !SUBCOMMANDS.includes(deciding)
}

/** The option with which Codex would exit at once if it were given a server. */
export function refusedBesideRemote(args: string[]): string | undefined {
  const given = readArguments(args)
  const always = given.find(({ name }) => REFUSED_BESIDE_REMOTE.includes(name))
  const subcommand = given.find(({ name }) => !name.startsWith('-'))?.name ?? ''
  if (always || !SESSION_SUBCOMMANDS.includes(subcommand)) return always?.name
  const option = permissionOption(args)
  return option && `${subcommand} with ${option}`
}

/** An option by which the person chooses what the agent may do. */
export function permissionOption(args: string[]): string | undefined {
  const setsSandbox = overrides(args).some((text) => /^\s*sandbox_mode\s*=/.test(text))
  const option = readArguments(args).find(({ name }) => PERMISSION_OPTIONS.includes(name))?.name
  return option ?? (setsSandbox ? '-c sandbox_mode' : undefined)
}

/** Whether a session begins in the terminal's own folder: neither an earlier one, nor in a folder that was named. */
export function beginsHere(args: string[]): boolean {
  const names = readArguments(args).map(({ name }) => name)
  return ![...SESSION_SUBCOMMANDS, '-C', '--cd'].some((name) => names.includes(name))
}

/** The person's options that change the configuration, which the server needs as well. */
export function serverOptions(args: string[]): string[] {
  return readArguments(args)
    .filter(({ name, value }) => name === '--strict-config' || (SERVER_OPTIONS.includes(name) && value !== undefined))
    .flatMap(({ words }) => words)
}

/** The `key=value` texts of `-c`. */
export function overrides(args: string[]): string[] {
  return readArguments(args).flatMap(({ name, value }) => (name === '-c' || name === '--config' ? (value ?? []) : []))
}

function readArguments(args: string[]): Argument[] {
  const read: Argument[] = []
  const rest = [...args]
  for (let word = rest.shift(); word !== undefined && word !== '--'; word = rest.shift()) {
    const [, name = word, joined] = /^(--[^=]+)=(.*)$/s.exec(word) ?? /^(-[a-zC])=?(.+)$/s.exec(word) ?? []
    const following = VALUED.includes(word) ? rest.splice(0, 1) : []
    read.push({ name, value: joined ?? following[0], words: [word, ...following] })
  }
  return read
}
