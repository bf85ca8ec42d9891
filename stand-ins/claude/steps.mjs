import { setTimeout as sleep } from 'node:timers/promises'
import { runProgram } from '../shared/programs.mjs'

const WORK_PAUSE_MS = 100

/** Does what a prompt says, step by step. Answers `failed` when it was told to fail. */
export async function takeSteps(session, prompt) {
  const [steps, reaction] = prompt.split(/(?:^| then )on message /)
  if (reaction !== undefined) session.reaction = reaction
  for (const step of steps.split(' then ')) {
    const [, verb, rest] = /^\s*(\S*)\s*(.*)$/s.exec(step)
    if (verb === 'fail') return 'failed'
    if (verb === 'finish') return
    if (Object.hasOwn(STEPS, verb)) await STEPS[verb](session, rest)
  }
}

const STEPS = {
  say: (session, text) => session.note({ type: 'said', text }, `● ${text}`),
  run: runCommand,
  subagent: (session) => useReadTool(session, { agent_id: 'stand-in-subagent' }),
  notify: (session, message) => session.fire('Notification', { notification_type: 'idle_prompt', message }),
  compact: (session) => session.fire('SessionStart', { source: 'compact' }),
  exit: (session, code) => session.end(Number(code)),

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
    await (Number(ms) > 0 ? sleep(Number(ms)) : session.lines.next())
  },

  async ask(session, command) {
    const behavior = session.asksPermission ? await askPermission(session, command) : 'allow'
    session.note({ type: 'decision', command, behavior }, `${behavior === 'allow' ? 'Allowed' : 'Denied'}: ${command}`)
    if (behavior === 'allow') await runCommand(session, command)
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

/** The hooks decide; when none does, whoever sits at the terminal. */
async function askPermission(session, command) {
  const { isBlocked, decision } = await session.fire('PermissionRequest', bashTool(command))
  if (isBlocked) return 'deny'
  if (decision) return decision.behavior
  session.note({ type: 'asking', command }, `Allow Bash(${command})? (y/n)`)
  return (await session.lines.next())?.trim() === 'y' ? 'allow' : 'deny'
}

function bashTool(command) {
  return { tool_name: 'Bash', tool_input: { command } }
}
