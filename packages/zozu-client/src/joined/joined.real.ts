import { spawn } from 'node:child_process'
import { setTimeout as sleep } from 'node:timers/promises'
import { api } from '@varlo/backend/api'
import { ptyHost } from '@varlo/bridge/terminals/ptyHost'
import { startTestBridge } from '@varlo/bridge/testing'
import { hasControlSocket } from '@varlo/protocol/node/codexHome'
import { expect, it, onTestFailed, onTestFinished } from 'vitest'
import { type RealHarness, realAgent } from '../../../../stand-ins/model/realAgents'
import { openTidewater, varlo } from '../testing/commandLine'
import { listJoined } from './sessionFiles'

// The published Claude Code and Codex, outside any bridge, with a scripted model.

const JOIN = 'varlo join --team tidewater --open'

async function start(harness: RealHarness) {
  const room = await openTidewater()
  const agent = await realAgent(harness)
  const { VARLO_HOME, VARLO_ROOM_DATA } = (await room.signIn(room.ana)).env
  const env = { ...agent.env, VARLO_HOME, VARLO_ROOM_DATA }
  if (harness === 'codex') {
    // Left to itself, Codex would copy itself into its home and leave an updater running.
    const daemon = spawn('codex', ['app-server', '--listen', 'unix://'], { env, stdio: 'ignore' })
    onTestFinished(() => void daemon.kill())
    await expect.poll(() => hasControlSocket(`${agent.home}/codex`)).toBe(true)
  }
  const args = harness === 'codex' ? [] : ['--allowedTools', 'Bash']
  const size = { name: env.TERM, cols: 120, rows: 30 }
  const terminal = ptyHost.spawn(`${process.env.VARLO_REAL_AGENTS}/${agent.program}`, args, {
    ...size,
    cwd: agent.workspace,
    env,
  })
  const exited = new Promise((resolve) => terminal.onExit(resolve))
  onTestFinished(async () => void (await Promise.all([terminal.kill(), exited])))
  let screen = ''
  terminal.onData((data) => (screen += data))
  onTestFailed(() =>
    console.log(
      screen
        .replace(/\x1b\[[\d;?]*\w/g, ' ')
        .replace(/\s+/g, ' ')
        .slice(-2000),
    ),
  )
  await expect.poll(() => screen).toContain(agent.readySign)
  await sleep(1500)

  /** Runs a command as the answer to the model's next question; in Codex, outside its sandbox. */
  async function run(command: string) {
    ;(await agent.model.next()).answer(agent.shellWithApproval(command))
    screen = ''
    if (harness !== 'codex') return
    await expect.poll(() => screen).toContain('proceed')
    await sleep(1000)
    terminal.write('y')
  }
  return {
    ...room,
    ...agent,
    env,
    run,
    press: (keys: string) => terminal.write(keys),
    type: (line: string) => terminal.write(`\x1b[200~${line}\x1b[201~\r`),
    liveRuns: () => room.ana.query(api.runs.live, {}),
    write(text: string) {
      const body = `<@run:${listJoined(env)[0]?.session.runId}> ${text}`
      return room.ben.mutation(api.messages.post, { channelId: room.channelId, body })
    },
  }
}

it.each(['claude-code', 'codex'] as const)(
  '%s joins, hears each message once, replies, and leaves when it quits',
  async (harness) => {
    const { ben, model, shell, run, type, press, write, liveRuns } = await start(harness)
    type('Join the room')
    if (harness === 'codex') {
      ;(await model.next()).answer(shell(JOIN))
      await expect.poll(() => model.waiting[0]?.conversation).toContain('outside the sandbox (ask for approval)')
    }
    await run(JOIN)
    let request = await model.next()
    expect(request.conversation).toContain('Messages to it reach this session')
    const messageId = await write('Alpha')
    await sleep(2000)
    request.answer(shell('echo hi'))
    await expect.poll(() => model.waiting[0]?.count('Alpha')).toBe(1)
    await run(`varlo reply ${messageId} <<'END_OF_MESSAGE'\n\`Heard\`, $5\nEND_OF_MESSAGE`)
    ;(await model.next()).answer('Done.')
    expect(await ben.query(api.messages.replies, { messageId })).toMatchObject([{ body: '`Heard`, $5' }])

    await sleep(1000)
    await write('Bravo')
    await model.next()
    await sleep(1000)
    press('\x1b')
    await sleep(1000)
    await write('Charlie')
    request = await model.next()
    expect(['Alpha', 'Bravo', 'Charlie'].map(request.count)).toEqual([1, 1, 1])
    request.answer('Done.')

    await sleep(1000)
    type(harness === 'codex' ? '/quit' : '/exit')
    await expect.poll(liveRuns, { timeout: 100_000, interval: 500 }).toEqual([])
  },
)

it('claude-code hears messages beside lines typed ahead and taken back, and after Escape while a server runs on', async () => {
  const { model, shell, run, type, press, write } = await start('claude-code')
  type('Join the room')
  await run(JOIN)
  let request = await model.next()
  // Claude Code takes a moment to see the hooks.
  await sleep(2000)
  request.answer([{ name: 'Bash', input: { command: 'sleep 120', run_in_background: true } }])
  request = await model.next()
  type('Ebb')
  await sleep(1000)
  request.answer('Done.')
  request = await model.next()
  await sleep(1000)
  await write('Alpha')
  await sleep(1000)
  type('Flood')
  await sleep(1000)
  press('\x1b[A')
  await sleep(1000)
  request.answer(shell('echo hi'))
  request = await model.next()
  expect(['Alpha', 'Flood'].map(request.count)).toEqual([1, 0])
  press('\x1b')
  await sleep(1000)
  await write('Bravo')
  request = await model.next()
  expect(['Alpha', 'Bravo'].map(request.count)).toEqual([1, 1])
})

it('claude-code hears a message after each of a dozen quick turns', async () => {
  const { model, run, type, write } = await start('claude-code')
  type('Join the room')
  await run(JOIN)
  let request = await model.next()
  // Claude Code takes a moment to see the hooks.
  await sleep(2000)
  for (let wake = 0; wake < 12; wake++) {
    await write(`Wake ${wake}.`)
    await sleep(500)
    request.answer('Seen.')
    request = await model.next()
    expect(request.count(`Wake ${wake}.`)).toBe(1)
  }
  request.answer('Seen.')
})

it('claude-code joins in an editor whose own agent has, and each speaks as itself', async () => {
  const { env, ana, channelId, model, run, type } = await start('claude-code')
  // This test plays the editor.
  await varlo(env, 'join', '--team', 'tidewater', '--harness', 'pilot')
  type('Join the room')
  await run('varlo say --in general claude')
  await expect.poll(() => model.waiting[0]?.conversation).toContain("This session hasn't joined the room")
  await run(`${JOIN} && varlo say --in general claude`)
  ;(await model.next()).answer('Done.')
  await varlo(env, 'say', '--in', 'general', 'pilot')
  expect(await ana.query(api.messages.list, { channelId })).toMatchObject([
    { body: 'claude', asRun: { label: 'Claude Code (Ana)' } },
    { body: 'pilot', asRun: { label: 'pilot (Ana)' } },
  ])
})

it('claude typed into a shared shell joins, hears and answers', async () => {
  const { host, ana, ben, channelId, signIn } = await openTidewater()
  const { env, workspace, model, shell, readySign } = await realAgent('claude-code')
  const { VARLO_HOME } = (await signIn(ana)).env
  await startTestBridge(host, ana, { env: { ...env, VARLO_HOME }, hasEmptiedEnv: true })
  const [{ machineId } = expect.fail()] = await ana.query(api.machines.list, {})
  const { terminalId } = await ana.mutation(api.runs.start, { machineId, harness: 'shell', cwd: workspace })
  if (!terminalId) throw new Error('The run has no terminal.')
  const press = (data: string) => ana.mutation(api.terminals.input, { terminalId, data })
  const chunks = async () => (await ana.query(api.terminals.output, { terminalId, afterSeq: 0 })).chunks
  await press('claude --allowedTools Bash\r')
  await expect.poll(async () => (await chunks()).map(({ data }) => data).join('')).toContain(readySign)
  await sleep(1500)
  await press('Join the room')
  await sleep(500)
  await press('\r')
  ;(await model.next()).answer(shell(JOIN))
  let request = await model.next()
  expect(request.conversation).toContain('Messages to it reach this session')
  // Claude Code takes a moment to see the hooks.
  await sleep(2000)
  request.answer('Done.')

  const body = `<@run:${listJoined({ VARLO_HOME })[0]?.session.runId}> Alpha`
  const messageId = await ben.mutation(api.messages.post, { channelId, body })
  request = await model.next()
  expect(request.count('Alpha')).toBe(1)
  request.answer(shell(`varlo reply ${messageId} <<'END_OF_MESSAGE'\n\`Heard\`\nEND_OF_MESSAGE`))
  ;(await model.next()).answer('Done.')
  expect(await ben.query(api.messages.replies, { messageId })).toMatchObject([{ body: '`Heard`' }])
})
