const text = (description: string) => ({ type: 'string', description })
const number = (description: string) => ({ type: 'number', description })
const longestWait = (defaultMs: number, more = '') =>
  number(`The longest to wait, in ms (default ${defaultMs}, at most 600000)${more}`)
const team = (more = '') =>
  text(
    "The team. Optional with an agent key (the key's team is used) and with a CLI sign-in when you're in one team " +
      `(people_me lists yours)${more}.`,
  )

const terminalId = text('A terminalId, from runs_start or terminals_list')
const teamOfTerminal = team("; in several teams it's found from the terminal")
const RUN_IDS = { type: 'array', items: { type: 'string', minLength: 1 }, maxItems: 50 }

/** The tools that this program makes of several calls. `clientToolCalls.ts` does their work. */
export const CLIENT_TOOLS = [
  {
    name: 'upload_attachment',
    description:
      'Upload a file from this machine to attach to a message. Returns { uploadId, storageId, name }: pass it in the ' +
      'attachments of messages_post (or addAttachments of messages_edit). Images (PNG, JPEG, GIF, WebP) up to 20 MB ' +
      'and PDFs up to 50 MB show in the app; other files up to 50 MB are offered as downloads; SVG is refused.',
    inputSchema: schema(['path'], {
      path: text("The file's path on this machine"),
      name: text("The name to show (default: the file's own name)"),
      contentType: text('The content type (default: from the extension)'),
      teamId: team(),
    }),
  },
  {
    name: 'run_in_terminal',
    description:
      'Run one command in a terminal you drive (one that runs_start opened with harness "shell") and get what it ' +
      'printed, as plain text. Shells opened this way run with NO_COLOR=1. "exit 0" ends the shell, and the result ' +
      "then carries the run's state. It types the command and a line break, then waits until the terminal ends, the " +
      'shell shows its prompt again, the output has been quiet for idleMs, or waitMs passes: stopped says which, and ' +
      'finished is true for the first two. It reads at most 50,000 characters of output per call, and past that ' +
      'stops with stopped "limit" and truncated; waitMs holds however fast the command prints. When finished is ' +
      'false the command may still run, or never run if text is empty: read the rest with terminals_read {terminalId, ' +
      'afterSeq: cursor, afterOffset: cursorOffset}, as hint says. gap is true when output was dropped before it ' +
      'could be read. Needs the zozu.read and terminals.drive scopes.',
    inputSchema: schema(['terminalId', 'command'], {
      terminalId,
      command: text('One command line, such as npm test'),
      waitMs: longestWait(30_000),
      idleMs: number('Stop once the output has been quiet this long, in ms (default 2000)'),
      teamId: teamOfTerminal,
    }),
    annotations: { readOnlyHint: false },
  },
  {
    name: 'wait_for_terminal',
    description:
      'Wait for a terminal to end, such as one that runs_start opened with a command, and get what it printed ' +
      "as plain text, with its exitCode and the run's state. Of more than 25,000 characters it gives the end, with " +
      'truncated. stopped is "ended", or "timeout" once waitMs has passed: then wait again. With afterSeq it reads on ' +
      'from there, at most 50,000 characters at a time ("limit": go on from cursor and cursorOffset). An ' +
      'interactive shell ends only when you type exit, so use run_in_terminal for those. Needs zozu.read.',
    inputSchema: schema(['terminalId'], {
      terminalId,
      waitMs: longestWait(50_000, ". Keep it under your MCP client's request timeout"),
      afterSeq: number('Read what came after this cursor; 0 reads from the start'),
      afterOffset: number('With afterSeq, the cursorOffset an earlier result returned'),
      teamId: teamOfTerminal,
    }),
    annotations: { readOnlyHint: true },
  },
  {
    name: 'wait_for_runs',
    description:
      'Wait until a run you follow changes state: those you drive or started, or those named in runIds. It returns ' +
      'once one changes, with changes (each run as runs_get shows it, oldest change first) and cursor, or at waitMs ' +
      '(default 50000, at most 600000) with stopped "timeout": then wait again from cursor. Pass cursor as after to ' +
      'resume; without after it waits from now. The cursor is a timestamp checkpoint, not a complete history: ' +
      "changes at its own timestamp may be missed, so confirm a run's state with runs_get. This is the way to " +
      'follow several runs at once. Needs zozu.read.',
    inputSchema: schema([], {
      after: number('The cursor an earlier result returned (default: from now)'),
      runIds: { ...RUN_IDS, description: 'Follow these runs (at most 50) instead of the ones you drive or started' },
      waitMs: longestWait(50_000, ". Keep it under your MCP client's request timeout"),
      teamId: team(),
    }),
    annotations: { readOnlyHint: true },
  },
  {
    name: 'wait_for_named_runs',
    description:
      'Wait for changes to the latest visible snapshots of 1 to 50 named runs, including changes in the same ' +
      'millisecond. Not an event history: intermediate states may coalesce. Pass the opaque cursor back as after ' +
      'with the same team and run set; omit it to wait from now. Needs zozu.read.',
    inputSchema: schema(['runIds'], {
      runIds: { ...RUN_IDS, minItems: 1 },
      after: text('The opaque cursor returned by an earlier named wait'),
      waitMs: longestWait(50_000),
      teamId: team(),
    }),
    annotations: { readOnlyHint: true },
  },
]

function schema(required: string[], properties: Record<string, object>) {
  return { type: 'object', properties, required }
}
