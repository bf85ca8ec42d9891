import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { temporaryFolder } from '@varlo/bridge/testing/temporaryFolder'
import { expect, it } from 'vitest'
import { startClaude } from './testing'

function startWithHooks(hooks: Record<string, object>) {
  const cwd = temporaryFolder()
  const groups = Object.entries(hooks).map(([event, hook]) => [event, [{ hooks: [{ type: 'command', ...hook }] }]])
  mkdirSync(join(cwd, '.claude'))
  writeFileSync(join(cwd, '.claude/settings.local.json'), JSON.stringify({ hooks: Object.fromEntries(groups) }))
  const claude = startClaude({ cwd })
  return { claude, cwd }
}

const printing = (hookSpecificOutput: object) => ({ command: 'echo', args: [JSON.stringify({ hookSpecificOutput })] })

it('is woken by a background hook that exits with 2, and answers as it was told', async () => {
  const command = 'test -e woke || { touch woke; echo "Message m1 in #general" >&2; exit 2; }'
  const { claude } = startWithHooks({ Stop: { command, asyncRewake: true } })
  claude.type('on message run echo $MESSAGE_ID')
  expect(await claude.waitFor('heard')).toMatchObject({ how: 'wake', text: 'Message m1 in #general\n' })
  expect((await claude.waitFor('ran')).stdout).toBe('m1\n')
})

it.each([
  ['a hook allows it', printing({ hookEventName: 'PermissionRequest', decision: { behavior: 'allow' } }), 'n', true],
  ['a hook denies it', printing({ hookEventName: 'PermissionRequest', decision: { behavior: 'deny' } }), 'y', false],
  ['a hook exits with 2', { command: 'exit 2' }, 'y', false],
  ['only the terminal answers', { command: 'true' }, 'y', true],
])('asks before a command, and obeys when %s', async (_case, hook, typed, hasRun) => {
  const { claude, cwd } = startWithHooks({ PermissionRequest: hook })
  claude.type('ask touch made')
  claude.type(typed)
  await claude.waitFor('turn')
  expect(existsSync(join(cwd, 'made'))).toBe(hasRun)
})
