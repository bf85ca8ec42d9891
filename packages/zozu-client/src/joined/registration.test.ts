import { execFileSync } from 'node:child_process'
import { existsSync, lstatSync, mkdirSync, readFileSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { temporaryFolder } from '@varlo/bridge/testing/temporaryFolder'
import { expect, it } from 'vitest'
import { claudeHooks } from './hookBlock'
import { registerJoin, releaseJoin } from './registration'
import { type JoinedSession, listJoined } from './sessionFiles'
import { settingsFileFor } from './settingsPlace'

function project(settingsText?: string) {
  const env = { VARLO_HOME: temporaryFolder() }
  const file = join(temporaryFolder(), 'settings.json')
  if (settingsText !== undefined) writeFileSync(file, settingsText, { mode: 0o640 })
  let joins = 0
  const joinAs = (key: string, program: string | null = 'varlo') => {
    const session = { url: 'https://room.example.com', token: `token-${joins++}` } as JoinedSession
    const want = program ? { file, shared: true, block: claudeHooks({ exec: [program] }, []) } : undefined
    return registerJoin({ env, key, session }, want)
  }
  const text = () => readFileSync(file, 'utf8')
  const stopPrograms = () =>
    JSON.parse(text()).hooks.Stop.map((group: { hooks: { command: string }[] }) => group.hooks[0]?.command)
  return { env, file, joinAs, text, stopPrograms }
}

it.each([
  ['an empty file', ''],
  ['tabs and CR LF', '{\r\n\t"permissions": {"allow": ["Bash(ls)"]}\r\n}'],
  ['events without hooks', '{"hooks":{"Stop":[],"Notification":[]}}'],
  ['hooks of its own', '{"hooks":{"Stop":[{"hooks":[{"type":"command","command":"beep"}]}]},"model":"small"}\n'],
])('the last session to leave puts back %s byte for byte', async (_what, original) => {
  const { file, joinAs, text, stopPrograms } = project(original)
  await joinAs('first')
  const second = await joinAs('second')
  await releaseJoin(await joinAs('first'))
  expect(stopPrograms().filter((program: string) => program === 'varlo')).toHaveLength(1)
  await releaseJoin(second)
  expect(text()).toBe(original)
  expect(statSync(file).mode & 0o777).toBe(0o640)
})

it('keeps what the person changed while the session was joined', async () => {
  const { file, joinAs, text } = project('{"model":"small"}')
  const joined = await joinAs('only')
  writeFileSync(file, text().replace('small', 'large'))
  await releaseJoin(joined)
  expect(JSON.parse(text())).toEqual({ model: 'large' })
})

it('deletes a file that a join made, whoever leaves last', async () => {
  const { env, file, joinAs } = project()
  const [maker, other] = [await joinAs('maker'), await joinAs('other')]
  await Promise.all([releaseJoin(maker), releaseJoin(other)])
  expect([existsSync(file), listJoined(env)]).toEqual([false, []])
})

it("a new join replaces the session's hooks, and the old one can no longer take anything out", async () => {
  const { file, joinAs, stopPrograms } = project()
  const earlier = await joinAs('only', '/old/varlo')
  await joinAs('only', '/new/varlo')
  await releaseJoin(earlier)
  expect(stopPrograms()).toEqual(['/new/varlo'])
  await joinAs('only', null)
  expect(existsSync(file)).toBe(false)
})

it('writes through a link to the settings', async () => {
  const { file, joinAs, stopPrograms } = project()
  writeFileSync(`${file}.kept`, '{}')
  symlinkSync(`${file}.kept`, file)
  await joinAs('only')
  expect([lstatSync(file).isSymbolicLink(), stopPrograms()]).toEqual([true, ['varlo']])
})

it.each([
  [undefined, '.claude/settings.local.json'],
  [['user', 'project'], 'inner/.claude/settings.json'],
  [['user'], undefined],
])('a session below the root of a repository that reads %j gets its hooks in %s', async (sources, expected) => {
  const root = temporaryFolder()
  execFileSync('git', ['init', '-q', root])
  mkdirSync(join(root, 'inner'))
  expect((await settingsFileFor(join(root, 'inner'), sources))?.file).toBe(expected && join(root, expected))
})
