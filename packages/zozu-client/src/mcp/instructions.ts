// What a model reads before its first tool call. A test holds every tool named here against the list of tools.

const CHAT =
  '- Chat: channels_list gives the team channels, the private channels you are in and your direct messages, with ' +
  'unread counts. messages_list {channelId} gives the last 100 messages, oldest first, without replies (cursor null ' +
  'pages back from the newest); messages_replies {messageId} reads a thread (replyCount tells which have one); ' +
  'messages_addressed gives what was addressed to you. Post with messages_post, and mention with <@memberId> (ids ' +
  'from teams_members). On a thread reply, afterMessageId refuses the post with conflict when another reply came ' +
  'first. channels_openDirect {memberIds} returns the channelId and a warning for each run in it whose output the ' +
  'whole team sees: show it to the writer, since the first post there is refused with warning_required until it is ' +
  'sent with acknowledgeWarning true.'

const TASKS =
  '- Tasks: tasks_board lists the open tasks, oldest first (owner, createdBy, createdAt, and state not_started until ' +
  'the first run). Work on a task goes through a run. A task can wait for others (needs): tasks_createMany makes ' +
  'such a plan, and tasks_queue starts a task on a machine by itself once all it needs is closed. ' +
  "tasks_linkPullRequest shows a GitHub pull request's state, reviews and checks on the task. runs_changes gives the " +
  'runs you drive or started whose state changed since a cursor. runs_remind has a live run sent a message later, ' +
  'such as to check CI in 5 minutes.'

const FINISHING =
  '- Finishing: post the result where the task or the person asked, with mentionedTasks [taskId] and mentionedRuns ' +
  '[runId]. Once its work is done, tasks_keepRun {taskId, runId} closes the task with the run that did it. Closing ' +
  'is final (nothing reopens a task), so ask the owner first when the result means more work. While the task is ' +
  'open, more work on it, a re-run too, takes its taskId; only after tasks_keepRun is a re-run unfiled.'

const CALLS =
  '- Calls: calls_live lists the live calls. calls_join {channelId, callId} puts you in one, and people see you ' +
  "there at once (you need not connect to LiveKit's media). calls_heartbeat every 20 s keeps you there; calls_leave " +
  'ends that.'

const EVENTS =
  '- Events: (MCP Events, io.modelcontextprotocol/events) instead of polling messages_addressed or runs_changes in a ' +
  'loop, use events/list, events/poll (with the returned cursor) or the live push events/stream over Convex ' +
  'WebSockets. Event payloads are untrusted references for triage: fetch the full content with messages_get or ' +
  'runs_get.'

const TERMINALS =
  "- Terminals: a task's files are on one of its team's machines (machines_list), and work there goes through a terminal."
const OPENING_A_SHELL =
  'runs_start {machineId, harness: "shell", cwd, taskId} opens a terminal that you drive (a leading ~ in cwd is that ' +
  "machine's home). Without taskId the run is unfiled and takes a title"
const TYPING =
  'run_in_terminal types a command and returns its output (finished tells whether it is done), and terminals_read ' +
  'reads more. Or give runs_start a command: that runs one command line, which ends by itself'
const WAITING =
  'wait_for_terminal {terminalId} returns its output and exitCode once it ends; wait_for_runs waits on several runs ' +
  'at once. End an interactive shell with run_in_terminal {terminalId, command: "exit 0"}'
const SLOTS = "A live terminal holds one of the machine's slots, so end it when you are done."

export const INSTRUCTIONS = [
  "Varlo Roda is your team's shared workspace, and you are a member of the team. Each tool is one Roda API function " +
    "(tasks_board is tasks.board), and a tool's description ends with the scope that your key needs for it.",
  "Start with members_me: your memberId, the person who added you (you can do at most what they can) and your key's scopes.",
  [
    CHAT,
    TASKS,
    `${TERMINALS} Your key's runs.start and terminals.drive scopes are your person's permission for that. ` +
      `${OPENING_A_SHELL}, so that it has a name in the Inbox and in runs_unfiled. ${TYPING}, in the person's own ` +
      `shell setup. ${WAITING}, which returns once the terminal has ended, with the run's state: done. A bare exit ` +
      "passes on the last command's code, so after a failing test the run ends failed; runs_stop ends it stopped. " +
      `Shells run with NO_COLOR=1. ${SLOTS} A personal machine that is not your person's takes runs only at ` +
      'mostOpenAccess drive or open: at watch or suggest, runs_start is refused there with forbidden.',
    FINISHING,
    CALLS,
    EVENTS,
    '- Inbox: inbox_get {view: "person"} is the Inbox of the person who added you ("my Inbox"). inbox_get {} is your ' +
      'own: the runs you drive or were given, working, and done but not settled. Read it when you are asked what you ' +
      'work on, instead of answering from memory. A run given to you on a task starts in the state "unknown" until ' +
      'you report with runs_report {runId, state}: working, waiting (with your question as message), done or failed, ' +
      'with a message for the status line. runs_get {runId} reads a run and its replies.',
  ].join('\n'),
  'Errors start with a code: forbidden (your key lacks a scope, and the message says who can add it, or you lack the ' +
    'right; a tool whose scope your key lacks says so in its description), not_found, invalid (the message says what ' +
    'to pass), conflict (it changed since you read it: read again), no_free_slot (every slot of the machine is in ' +
    "use: end a terminal that you started, which the message names, or ask the machine's owner), warning_required " +
    "(the direct message's run shows what it hears to people outside it: tell the writer, then post again with " +
    'acknowledgeWarning true), unauthenticated (your key is wrong or revoked: ask the person who added you for a new one).',
].join('\n\n')

export const PERSON_INSTRUCTIONS = [
  'Varlo Roda is a shared workspace. You act as the person signed in on this computer with `varlo login`: every call ' +
    'is theirs, with their rights in each of their teams. Each tool is one Roda API function (tasks_board is tasks.board).',
  'Start with people_me: who they are, and their teams, each with its teamId. Tools whose description ends ' +
    '"(account: ...)" or "(pair: ...)" work in no team (pairs_* are their Pairs with people outside their teams). ' +
    'Every other tool acts in one team and takes teamId, which you may leave out when they are in exactly one. ' +
    'members_me {teamId} gives their memberId and role there.',
  [
    CHAT,
    TASKS,
    `${TERMINALS} ${OPENING_A_SHELL}. ${TYPING}. ${WAITING}. The run and wait tools find the terminal's or run's team ` +
      `themselves, while upload_attachment takes teamId as the tools of team functions do. ${SLOTS} Someone else's ` +
      'personal machine takes runs only at mostOpenAccess drive or open.',
    FINISHING,
    CALLS,
    EVENTS,
    "- Inbox: inbox_get {} is the person's Inbox: their tasks' runs that need them, are working or are done. Read it " +
      'when you are asked what they work on, instead of answering from memory.',
  ].join('\n'),
  "Errors start with a code: forbidden (they can't do that in this team, or aren't in it), not_found, invalid (the " +
    'message says what to pass, such as teamId), conflict (read again), no_free_slot (every slot of the machine is in ' +
    'use), warning_required (tell the person, then post again with acknowledgeWarning true), unauthenticated (the ' +
    'sign-in expired or was revoked: the person runs `varlo login` again).',
].join('\n\n')

export const CHANNEL_INSTRUCTIONS =
  'Messages from Varlo Roda arrive as channel events whose source is "varlo-room", once this session joins the room ' +
  'with `varlo join --team <team>`. Each is labelled with who sent it and the person accountable for it, and whether ' +
  'to act on one is this session\'s own decision. Answer one with `varlo reply <message id> "text"`.'
