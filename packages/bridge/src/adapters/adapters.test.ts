import { execFileSync } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, it, onTestFinished } from 'vitest'
import { bridgeInProcess, PATIENTLY } from '../testing/bridgeInProcess'
import { temporaryFolder } from '../testing/temporaryFolder'
import { HerdrAdapter } from './herdr'
import { defaultAdapters, isCommand, type RunUpdate, shellWords, targetFlag } from './index'
import { jsonCommand } from './process'

describe('a command line', () => {
  it.each([
    ["claude --settings 'a b'", false, ['claude', '--settings', 'a b']],
    ['tmux attach -t main; echo x', false, ['tmux', 'attach', '-t', 'main']],
    [`"" a\\ b "c\\"d" 'e\\'|f`, false, ['', 'a b', 'c"d', 'e\\']],
    ['a\\ b "C:\\x y\\"', true, ['a\\', 'b', 'C:\\x y\\']],
  ])('%s (Windows: %s) has the words %j', (line, windows, words) => {
    expect(shellWords(line, windows)).toEqual(words)
  })

  it.each([
    ['/opt/bin/claude --resume', false, true],
    ['env claude', false, false],
    ['CLAUDE', false, false],
    ['& "C:\\My Tools\\Claude.EXE" -p', true, true],
  ])('%s (Windows: %s) runs claude: %s', (line, windows, expected) => {
    expect(isCommand(line, 'claude', windows)).toBe(expected)
  })

  it('gives a flag the next word, or what follows its equals sign', () => {
    const targets = ['-t work', '-t=work', '-t', '-twork'].map((words) => targetFlag(`tmux attach ${words}`, '-t'))
    expect(targets).toEqual(['work', 'work', undefined, undefined])
  })

  it('names no multiplexer on Windows', () => {
    expect(defaultAdapters('win32').map(({ name }) => name)).toEqual([
      'claude',
      'codex',
      'hermes-agent',
      'vud',
      't3code',
    ])
  })
})

it("a terminal that attaches to tmux reports the session's state, and leaves no client behind", async () => {
  const socket = join(temporaryFolder(), 'tmux')
  const tmux = (...words: string[]) => execFileSync('tmux', ['-S', socket, '-f', '/dev/null', ...words]).toString()
  tmux('new-session', '-d', '-s', 'work', 'cat')
  onTestFinished(() => void tmux('kill-server'))
  const { start, tell, sentOf } = await bridgeInProcess({ env: { TMUX: '' } })
  await start('t', `tmux -S ${socket} attach -t work`)
  const latest = () => sentOf('run_state_changed').at(-1)

  tmux('set', '-t', 'work', '@varlo_state', 'working')
  await expect.poll(latest, PATIENTLY).toMatchObject({ state: 'working' })
  for (const [name, value] of Object.entries({ prompt: 'Deploy : now?', prompt_kind: 'approval', state: 'waiting' })) {
    tmux('set', '-t', 'work', `@varlo_${name}`, value)
  }
  await expect.poll(latest, PATIENTLY).toMatchObject({ prompt: { kind: 'approval', text: 'Deploy : now?' } })
  await tell('stop_terminal', { terminalId: 't' })
  await expect.poll(() => tmux('list-clients'), PATIENTLY).toBe('')
})

describe('herdr', () => {
  function follow(command: string, executable: string) {
    const updates: RunUpdate[] = []
    const env = { ...process.env, HC_TERMINAL: 'work' }
    const handle = new HerdrAdapter({ executable }).start({
      command,
      cwd: '.',
      env,
      report: (one) => updates.push(one),
    })
    onTestFinished(() => handle.close())
    return updates
  }

  it('is followed past lines that are unreadable, too long or about other terminals, until it exits', async () => {
    const change = (terminal: string, type: string, data: object) => ({
      method: 'event',
      params: { terminal, type, data },
    })
    const printed = [
      JSON.stringify({ terminals: [{ address: 'other' }, { address: 'work', status: { state: 'working' } }] }),
      'not JSON',
      'x'.repeat(2_000_000),
      JSON.stringify(change('other', 'finished', { exit_code: 0 })),
      JSON.stringify(change('work', 'status', { status: { state: 'blocked', kind: 'permission', msg: 'Push?' } })),
      JSON.stringify(change('work', 'finished', {})),
      JSON.stringify({ terminal: { address: 'work', state: 'finished', exit_code: 0 } }),
    ]
    const hc = join(temporaryFolder(), 'hc')
    const script = `#!/bin/sh\n[ "$*" = "events --json --terminal work" ] && cat <<'END'\n${printed.join('\n')}\nEND\n`
    writeFileSync(hc, script, { mode: 0o755 })
    const updates = follow('hc', hc)
    await expect
      .poll(() => updates, PATIENTLY)
      .toEqual([
        { state: 'working' },
        { state: 'unknown' },
        { state: 'waiting', prompt: { kind: 'approval', text: 'Push?' } },
        { state: 'failed' },
        { state: 'done' },
        { state: 'unknown' },
      ])
  })

  it('gives the room no half a character in a prompt', async () => {
    const hc = join(temporaryFolder(), 'hc')
    const line = JSON.stringify({ terminal: { address: 'work', status: { state: 'blocked', msg: 'Push \ud83d' } } })
    writeFileSync(hc, `#!/bin/sh\nprintf '%s\\n' '${line}'\nexec cat\n`, { mode: 0o755 })
    const { start, sentOf } = await bridgeInProcess({
      adapters: [new HerdrAdapter({ executable: hc, target: 'work' })],
    })
    await start('t', 'cat')
    await expect.poll(() => sentOf('run_state_changed').at(-1)?.prompt?.text, PATIENTLY).toBe('Push \ufffd')
  })

  it.each(['hc attach', 'hc attach work'])('reports unknown for %j when it is not installed', async (command) => {
    const updates = follow(command, '/nowhere/hc')
    await expect.poll(() => updates, PATIENTLY).toEqual([{ state: 'unknown' }])
  })
})

it("a tool's one answer is JSON within bounds, or a failure", async () => {
  const answer = (script: string) => jsonCommand('sh', ['-c', script])
  expect(await answer('echo "[1]"')).toEqual([1])
  await expect(answer('echo 1; exit 2')).rejects.toThrow('sh exited with 2')
  await expect(answer('exec yes')).rejects.toThrow('sh wrote too much output')
  await expect(answer('true')).rejects.toThrow(SyntaxError)
})
