/*
 * Measures how soon a message reaches an idle Codex or Hermes Agent session, and what the bridge's
 * own processes add to Codex. Both tests pass through `timeWakes`, which writes, waits until the
 * message is heard and has the session done again before the next round. The Codex test then goes
 * on with the same session, whose printed secret lets separately started hooks and wrappers act
 * for its terminal.
 */
import { BRIDGE_PROGRAM } from '@varlo/bridge/testing'
import { teamWithCodex, teamWithHermes } from '@varlo/bridge/testing/teamWithFollowed'
import { it } from 'vitest'
import { startHermesGateway } from '../stand-ins/hermes/testing'
import { percentile, report } from './figures'
import { NOTHING, timeProcesses } from './processes'

type Session = { write(text: string): Promise<unknown>; becomes(state: string): Promise<unknown> }

async function timeWakes(name: string, { write, becomes }: Session, heard: (round: number) => Promise<{ at: number }>) {
  const samples: number[] = []
  // The first one also waits for the session to be found.
  for (let round = 0; round <= 20; round++) {
    const writtenAt = Date.now()
    await write('Hello')
    // The round doubles as the index of the message heard, so each write must be heard exactly
    // once. Of 21 rounds, 20 are kept.
    const { at } = await heard(round)
    if (round > 0) samples.push(at - writtenAt)
    await becomes('done')
  }
  const baseline = { name: 'median', value: percentile(samples, 50) }
  report({
    name: `Message until an idle ${name} has it, slowest`,
    value: Math.max(...samples),
    unit: 'ms',
    atMost: 1000,
    baseline,
  })
}

it('Codex', async () => {
  const codex = await teamWithCodex()
  await timeWakes('Codex', codex, (round) => codex.waitFor('turn', round).then(() => codex.waitFor('heard', round)))

  await codex.type('run printf %s $VARLO_TERMINAL_SECRET')
  const env = {
    VARLO_TERMINAL_REF: codex.terminalId,
    VARLO_TERMINAL_SECRET: (await codex.waitFor('ran')).stdout,
    VARLO_BRIDGE_SOCKET: codex.bridge.socketPath,
  }
  // The later wait for `working` shows that the hook arrived only if the session was in another
  // state before.
  await codex.becomes('done')
  const hook = [BRIDGE_PROGRAM, 'codex-hook', 'PostToolUse']
  // Dividing by the time of a bare Node process makes the limit hold across machines: 40 ms for
  // Node and 60 ms for the hook give 1.5.
  const [nodeMs = 0, hookMs = 0] = await timeProcesses(60, env, [NOTHING, hook], '{"tool_response":"hi"}')
  // A hook that reached no run would end just as well.
  await codex.becomes('working')
  const baseline = { name: 'node -e 0', value: nodeMs, unit: 'ms' }
  report({ name: 'varlo-bridge codex-hook', value: hookMs / nodeMs, unit: 'times node -e 0', atMost: 1.6, baseline })

  // From the wrapper's start until its screen is launched, less what that launch takes anyway.
  const samples: number[] = []
  for (let round = 1; round <= 5; round++) {
    const startedAt = Date.now()
    const wrapperEnv = { ...env, VARLO_TERMINAL_REF: `round-${round}` }
    await codex.bridge.command(['codex'], { env: wrapperEnv })
    // A launch 300 ms after the start, with 40 ms for Node, leaves 260. Without a launch the
    // sample is NaN.
    samples.push(Number(codex.all('launched').at(-1)?.at) - startedAt - nodeMs)
  }
  report({ name: "What the wrapper adds to Codex's start", value: percentile(samples, 50), unit: 'ms', atMost: 1000 })
})

it('Hermes Agent', async () => {
  const hermes = await teamWithHermes()
  const gateway = await startHermesGateway(hermes.home)
  await timeWakes('Hermes Agent', hermes, (round) => gateway.waitFor('heard', round))
})
