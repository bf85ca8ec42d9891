import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { api } from '@varlo/backend/api'
import { temporaryFolder } from '@varlo/bridge/testing/temporaryFolder'
import { expect, it, onTestFinished, vi } from 'vitest'
import { startClaude } from '../../../../stand-ins/claude/testing'
import { runClient } from '../joined/claims'
import { varloChannelNames } from '../joined/claudeChannels'
import { claudeLaunch } from '../joined/harnessProcess'
import { listJoined, saveJoined, sessionKey } from '../joined/sessionFiles'
import { openTidewater, varlo } from '../testing/commandLine'
import { startChannel } from './channel'

vi.setConfig({ testTimeout: 90_000 })

const PATIENCE = { timeout: 20_000 }
const JOIN = 'varlo join --team tidewater --open'

/** Ana's computer, on which Claude Code knows `varlo-mcp` as a channel. */
async function withChannel(...args: string[]) {
  const room = await openTidewater()
  const env = { ...(await room.signIn(room.ana)).env, CLAUDE_CONFIG_DIR: temporaryFolder() }
  expect((await varlo(env, 'mcp', 'install', 'claude')).code).toBe(0)
  expect((await varlo(env, 'mcp', 'install', 'claude', '--channel')).stdout).toMatch(
    /\nAdded varlo-mcp to Claude Code: claude mcp add --scope user varlo -- .*varlo-mcp\.js --channel\n/,
  )
  const cwd = temporaryFolder()
  const claude = startClaude({ cwd, env, args })
  const announced = () => readdirSync(join(env.VARLO_HOME, 'channels'))
  await vi.waitFor(() => expect(announced()).toHaveLength(1), PATIENCE)
  const joined = () => listJoined(env)[0]?.session ?? expect.fail('No session has joined.')
  const write = (text: string) =>
    room.ben.mutation(api.messages.post, { channelId: room.channelId, body: `<@run:${joined().runId}> ${text}` })
  return { ...room, env, cwd, claude, announced, joined, write }
}

it('a session that loads the channel hears the room through it, and uses the room as tools', async () => {
  const { ben, cwd, claude, announced, write } = await withChannel(
    '--dangerously-load-development-channels',
    'server:varlo',
  )
  expect((await claude.run(JOIN)).stdout).toContain('through the varlo-room channel (varlo-mcp), between turns')
  const { hooks } = JSON.parse(readFileSync(join(cwd, '.claude/settings.local.json'), 'utf8'))
  expect(Object.keys(hooks)).toEqual(['SessionEnd'])

  claude.type('tool varlo people_me then on message run varlo reply $MESSAGE_ID Heard')
  expect((await claude.waitFor('tool')).text).toContain('"name": "Ana"')
  const messageId = await write('How is the tide?')
  expect(await claude.waitFor('heard')).toMatchObject({
    event: 'channel',
    text: expect.stringContaining('How is the tide?'),
  })
  await expect.poll(() => ben.query(api.messages.replies, { messageId }), PATIENCE).toMatchObject([{ body: 'Heard' }])
  await claude.close()
  await expect.poll(announced, PATIENCE).toEqual([])
})

it("one that doesn't load it keeps to hooks, unless it asks for the channel", async () => {
  const { claude, joined } = await withChannel('--dangerously-load-development-channels', 'plugin:varlo')
  await claude.run(JOIN)
  expect(joined().via).toBe('hooks')
  await claude.run(`${JOIN} --channel --no-hooks`)
  expect([joined().via, joined().hearing, joined().hooks]).toEqual(['channel', 'between_turns', undefined])
})

it("a push that fails is made again, and another process's session is never served", async () => {
  const { ana, ben, teamId, channelId, signIn } = await openTidewater()
  const { env, client } = await signIn(ana)
  const wish = { teamId, harness: 'claude-code', sessionRef: 's', hearing: 'between_turns', open: true }
  const run = Object(await client.call('joined.start', wish))
  const session = { ...run, ...wish, url: client.url, via: 'channel' }
  await saveJoined(env, sessionKey('claude-code', 'theirs'), { ...session, harnessPid: 2 ** 22 + 1 })
  await saveJoined(env, sessionKey('claude-code', 's'), session)
  const messageId = await ben.mutation(api.messages.post, { channelId, body: `<@run:${run.runId}> hello` })

  const stranger = vi.fn(async () => {})
  const notification = vi.fn(async (_: object) => {}).mockRejectedValueOnce(new Error('Closed'))
  onTestFinished(startChannel({ notification: stranger }, { ...env, CLAUDE_CODE_SESSION_ID: 'theirs' }))
  onTestFinished(startChannel({ notification }, { ...env, CLAUDE_CODE_SESSION_ID: 's' }))
  await expect.poll(() => notification.mock.calls.length, PATIENCE).toBe(2)
  expect(notification.mock.lastCall).toMatchObject([{ params: { meta: { message_ids: messageId, run: run.label } } }])
  expect([await runClient(session).call('joined.waiting'), stranger.mock.calls]).toMatchObject([{ waiting: 0 }, []])
})

it('our channel is found in each place where Claude Code keeps its servers', async () => {
  const [HOME, project] = [temporaryFolder(), join(temporaryFolder(), 'app')]
  const channel = { command: '/opt/Varlo-MCP.cmd', args: ['--channel'] }
  const mcpServers = {
    user: channel,
    tools: { command: 'varlo-mcp' },
    other: { command: 'other', args: ['--channel'] },
  }
  mkdirSync(project)
  writeFileSync(
    join(HOME, '.claude.json'),
    JSON.stringify({ mcpServers, projects: { [project]: { mcpServers: { local: channel } } } }),
  )
  writeFileSync(
    join(project, '.mcp.json'),
    '{"mcpServers":{"shared":{"command":"varlo-mcp","env":{"VARLO_MCP_CHANNEL":"1"}}}}',
  )
  writeFileSync(join(project, 'given.json'), JSON.stringify({ mcpServers: { given: channel } }))
  const names = async (flags: string) => [
    ...(await varloChannelNames({ HOME }, [project], claudeLaunch(`claude ${flags}`))),
  ]
  expect(await names('--mcp-config gone.json')).toEqual(['user', 'local', 'shared'])
  expect(await names('--mcp-config=given.json --strict-mcp-config')).toEqual(['given'])
})
