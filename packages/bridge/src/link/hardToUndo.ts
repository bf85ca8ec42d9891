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
  ...['delete', 'destroy', 'drop', 'purge', 'prune'],
  ...['deploy', 'publish', 'unpublish'],
]
const PHRASES = [
  String.raw`\bgit\b.*\bpush\b.*\s(?:--force|--mirror|--delete|--prune|-\w*[fd]|["']?[+:]\w)`,
  String.raw`\bgit\b.*\b(?:clean\b|reset\b.*--hard|stash\s+clear|branch\b.*\s-D\b)`,
  String.raw`\brsync\b.*\s--del`,
  String.raw`\b(?:docker|podman|helm|gem|nuget)\b.*\bpush\b|\btwine\s+upload\b|\b(?:gh|glab)\s+release\s+create\b`,
  String.raw`\b(?:kubectl|terraform|tofu)\b.*\bapply\b|\bhelm\b.*\b(?:install|upgrade)\b|\bpulumi\s+up\b|\s--prod\b`,
]
// `docker run --rm` and `git fetch --prune` clean up after themselves.
const WORD = new RegExp(String.raw`(?<![a-z\d]|--)(?:${WORDS.join('|')})(?![a-z\d])`, 'i')
const PHRASE = new RegExp(PHRASES.join('|'), 's')

/** Whether a command plainly deletes, overwrites what is shared, publishes, deploys or acts as the system's administrator. */
export function isHardToUndo(command: string): boolean {
  return WORD.test(command) || PHRASE.test(command)
}
