/** Names that no Roda API module can take over. Such a module's functions stay reachable through `varlo call`. */
export const BUILTIN_COMMANDS = new Set([
  'login', 'logout', 'whoami', 'functions', 'call', 'upload', 'run-in-terminal', 'wait-for-terminal', 'wait-for-runs', 'wait', 'tail', 'listen', 'events', 'bridge-board', 'webhook-receiver', 'wait-for-named-runs', 'guide', 'help', 'join', 'pair', 'leave', 'open', 'close', 'say', 'reply', 'download', 'hook', 'joined-keeper', 'skills', 'mcp',
])
