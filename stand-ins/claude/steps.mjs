import { setTimeout as sleep } from 'node:timers/promises'
import { ESCAPE } from '../shared/keyboard.mjs'
import { runProgram } from '../shared/programs.mjs'

const WORK_PAUSE_MS = 100
const CONTROL_KEY = /^[\x01-\x1a]/

/** Does what a prompt says, step by step. Answers `failed` when it was told to fail, and `interrupted` after Escape. */
export async function takeSteps(session, prompt) {
  const [steps, reaction] = prompt.split(/(?:^| then )on message /)
  if (reaction !== undefined) session.reaction = reaction
  for (const step of steps.split(' then ')) {
    const [, verb, rest] = /^\s*(\S*)\s*(.*)$/s.exec(step)
    if (verb === 'fail') return 'failed'
    if (verb === 'finish') return
    if (Object.hasOwn(STEPS, verb) && (await STEPS[verb](session, rest)) === ESCAPE) return 'interrupted'
  }
}

const STEPS = {
  say: (session, text) => session.note({ type: 'said', text }, `● ${text}`),
  run: runCommand,
  subagent: (session) => useReadTool(session, { agent_id: 'stand-in-subagent' }),
  notify: (session, message) => session.fire('Notification', { notification_type: 'idle_prompt', message }),
  compact: (session) => session.fire('SessionStart', { source: 'compact' }),
  exit: (session, code) => session.end(Number(code)),
  serve(session) {
    session.status.hasServer = true
  },

  async tool(session, words) {
    const [, server, name, input] = /^(\S+) (\S+) ?(.*)$/s.exec(words)
    const { content, isError = false } = await session.mcpServers.get(server)(name, JSON.parse(input || '{}'))
    session.note(
      { type: 'tool', name, isError, text: content[0].text },
      `● mcp__${server}__${name}\n${content[0].text}`,
    )
  },

  async work(session, amount) {
    const heardBefore = session.heardCount
    const goesOn = (done) =>
      amount === 'until heard' ? session.heardCount === heardBefore : done < (Number(amount) || 1)
    for (let done = 0; goesOn(done); done++) {
      await sleep(WORK_PAUSE_MS)
      await useReadTool(session)
    }
  },

  async wait(session, ms) {
    session.note({ type: 'waiting' }, '● Thinking…')
    return Number(ms) > 0 ? sleep(Number(ms)) : session.lines.next()
  },

  async ask(session, command) {
    const behavior = session.asksPermission
      ? await dialog(session, askHooks(session, bashTool(command)), command)
      : 'allow'
    if (behavior === ESCAPE) return ESCAPE
    if (behavior === 'allow') await runCommand(session, command)
  },

  /** The calls run side by side, so all their hooks do. Their dialogs take turns. */
  async read(session, paths) {
    const calls = paths
      .split(' ')
      .map((file_path) => askHooks(session, { tool_name: 'Read', tool_input: { file_path } }))
    for (const call of calls) {
      const behavior = await dialog(session, call, call.tool.tool_input.file_path, call === calls.at(-1))
      if (behavior === ESCAPE) return ESCAPE
      if (behavior === 'allow') await session.fire('PostToolUse', { ...call.tool, tool_response: {} })
    }
  },

  /** It asks the hooks for permission too, but only the terminal can answer it. */
  async question(session, question) {
    const tool = { tool_name: 'AskUserQuestion', tool_input: { questions: [{ question }] } }
    session.status.set('blocked', { kind: 'question', msg: `answer: ${question}` })
    askHooks(session, tool)
    if ((await session.lines.next()) === ESCAPE) return ESCAPE
    session.status.set('working')
    await session.fire('PostToolUse', { ...tool, tool_response: {} })
  },
}

async function useReadTool(session, fields = {}) {
  const tool = { tool_name: 'Read', tool_input: { file_path: 'README.md' }, ...fields }
  if ((await session.fire('PreToolUse', tool)).isBlocked) return
  session.note({ type: 'worked' }, '● Read(README.md)')
  await session.fire('PostToolUse', { ...tool, tool_response: {} })
}

async function runCommand(session, command) {
  const tool = bashTool(command)
  if ((await session.fire('PreToolUse', tool)).isBlocked) return
  const { code, stdout, stderr } = await runProgram({ command, env: session.env })
  session.note({ type: 'ran', command, code, stdout, stderr }, `● Bash(${command})\n${stdout}${stderr}`)
  if (code === 0) await session.fire('PostToolUse', { ...tool, tool_response: { stdout, stderr } })
  else await session.fire('PostToolUseFailure', { ...tool, error: stderr })
}

function askHooks(session, tool) {
  const life = new AbortController()
  const call = { tool, life, isOver: false }
  call.answer = session.fire('PermissionRequest', tool, life.signal).then(({ isBlocked, decision }) => {
    call.isOver = true
    session.lines.nudge()
    return isBlocked ? 'deny' : decision?.behavior
  })
  return call
}

/** Open while the hooks run: whoever answers first decides. An answer in the terminal leaves them running; Escape doesn't. */
async function dialog(session, call, command, isLast = true) {
  const { tool_name } = call.tool
  session.status.set('blocked', { kind: 'permission', msg: `approve ${tool_name}: ${command}` })
  let typed = session.lines.isTypedAhead ? undefined : await session.lines.next(() => call.isOver)
  let behavior = typed === undefined ? await call.answer : undefined
  if (typed === undefined && !behavior) {
    session.note({ type: 'asking', command }, `Allow ${tool_name}(${command})? (y/n)`)
    typed = await session.lines.next()
  }
  if (typed === ESCAPE) {
    call.life.abort()
    return ESCAPE
  }
  // Behind a control key, a Return counts by itself, and takes the first choice.
  behavior ??= typed?.trim() === 'y' || CONTROL_KEY.test(typed) ? 'allow' : 'deny'
  if (isLast) session.status.set('working')
  session.note({ type: 'decision', command, behavior }, `${behavior === 'allow' ? 'Allowed' : 'Denied'}: ${command}`)
  return behavior
}

function bashTool(command) {
  return { tool_name: 'Bash', tool_input: { command } }
}
