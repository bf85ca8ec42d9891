// Looked for anywhere, since commands run others: `find -exec rm`, `sh -c "…"`. A word too many only sends the person to
// the app for their answer.
const WORDS = [
  ...['sudo', 'doas', 'pkexec', 'runas', 'su'],
  ...[
    'rm',
    'rmdir',
    'rd',
    'del',
    'erase',
    'unlink',
    'shred',
    'wipe',
    'truncate',
    'mkfs',
    'dd',
    'rimraf',
    'remove-item',
  ],
  ...['delete', 'destroy', 'drop', 'dropdb', 'flushall', 'flushdb', 'purge', 'prune'],
  ...['shutdown', 'reboot', 'poweroff', 'halt'],
  ...['deploy', 'publish', 'unpublish'],
]
/** Each is found where its parts follow each other, whatever stands between them. */
const PHRASES = [
  [/\bgit\b/, /\bpush\b/, /\s(?:--force|--mirror|--delete|--prune|-\w*[fd]|["']?[+:]\w)/],
  [/\bgit\b/, /\b(?:clean\b|stash\s+clear)/],
  [/\bgit\b/, /\breset\b/, /--hard/],
  [/\bgit\b/, /\brestore\b/],
  // Of a path, not of a branch.
  [/\bgit\b/, /\bcheckout\b/, /\s(?:\.|--\s|-f\b|--force\b)/],
  [/\bgit\b/, /\bbranch\b/, /\s-D\b/],
  [/\brsync\b/, /\s--del/],
  [/\bcompose\b/, /\bdown\b/, /\s(?:-v|--volumes)\b/],
  [/\b(?:db|migrate)[\s:]+reset\b|--force-reset\b/],
  [/\b(?:s3|gsutil)\s+rb\b/],
  [/\b(?:docker|podman|helm|gem|nuget)\b/, /\bpush\b/],
  [/\btwine\s+upload\b|\b(?:gh|glab)\s+release\s+create\b|\bpulumi\s+up\b|\s--prod\b/],
  [/\b(?:kubectl|terraform|tofu)\b/, /\bapply\b/],
  [/\bhelm\b/, /\b(?:install|upgrade)\b/],
]
// `docker run --rm` and `git fetch --prune` clean up after themselves.
const WORD = new RegExp(String.raw`(?<![a-z\d]|--)(?:${WORDS.join('|')})(?![a-z\d])`, 'i')

/** Whether a command plainly deletes, overwrites what is shared, publishes, deploys or acts as the system's administrator. */
export function isHardToUndo(command: string): boolean {
  return WORD.test(command) || PHRASES.some((parts) => holdsInOrder(command, parts))
}

/** Part by part: as one expression with `.*` between them, a long text that repeats them would hold the bridge for minutes. */
function holdsInOrder(command: string, parts: RegExp[]): boolean {
  let rest = command
  for (const part of parts) {
    const found = part.exec(rest)
    if (!found) return false
    rest = rest.slice(found.index + found[0].length)
  }
  return true
}
