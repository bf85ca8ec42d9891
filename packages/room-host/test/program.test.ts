/*
 * Runs the room as a real program and checks that it survives what happens to programs: kills,
 * hangs, taken ports, full disks and damaged or missing data. Most tests start a fixture host,
 * harm it or its data folder, bring it back with `restart` and read the notes to see that nothing
 * was lost or doubled. The command line is tried through `varloRoom`, whose exit code and output
 * are compared as a whole. Files in the data folder are changed while no room runs on it, except
 * where the change itself is the test.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { cpSync, existsSync, mkdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Readable } from 'node:stream'
import { setTimeout as sleep } from 'node:timers/promises'
import { describe, expect, it, onTestFinished } from 'vitest'
import { WebSocket } from 'ws'
import { compileAhead } from '../src/functions/functions'
import { launchRoom } from '../src/local/launch'
import { ensureLocalRoom, readLocalRoom, runningLocalRoom, stopLocalRoom } from '../src/localRoom'
import { api } from './fixture/server'
import {
  ADA,
  connectClient,
  FIXTURE,
  oneSentence,
  PATIENTLY,
  PROGRAM,
  squatOn,
  startFixtureHost,
  textsOf,
  varloRoom,
} from './fixtureRoom'

it('loses no acknowledged mutation and doubles none when it is killed in the middle of writes', async () => {
  const host = await startFixtureHost()
  let areAnswersLost = false
  // Drops incoming messages while `areAnswersLost` is set. The server has then committed a
  // mutation that the client believes unanswered and will send again.
  class LossySocket extends WebSocket {
    override emit(event: string, ...args: unknown[]): boolean {
      return !(event === 'message' && areAnswersLost) && super.emit(event, ...args)
    }
  }
  const client = connectClient(host, { webSocketConstructor: LossySocket as never })
  const acknowledged: string[] = []
  let count = 0
  let isWriting = true
  const writers = Array.from({ length: 50 }, async (_, writer) => {
    // No `await` comes between this check and `count++`, so each text is used once and at most
    // 8000 are written, which is as many as `textsOf` asks for.
    while (isWriting && count < 8000) {
      const text = String(count++)
      // Odd writers and even ones use different mutations, so both kinds are under way at each
      // kill.
      await client.mutation(writer % 2 ? api.notes.add : api.terminals.input, { topic: 't', text })
      acknowledged.push(text)
    }
  })
  for (let kills = 0; kills < 4; kills++) {
    const enough = acknowledged.length + 100
    await expect.poll(() => acknowledged.length, { ...PATIENTLY, interval: 1 }).toBeGreaterThan(enough)
    // By luck alone a kill seldom falls between a commit and its answer.
    if (kills % 2 === 1) {
      areAnswersLost = true
      // More notes stored than acknowledged means that some commits lack their answer, which is
      // the moment to kill.
      await expect.poll(async () => (await textsOf(host)).length, PATIENTLY).toBeGreaterThan(acknowledged.length)
    }
    await host.kill()
    // Answers are let through again only once the client has noticed the loss of its connection,
    // so none from the old connection slips in.
    await expect.poll(() => client.connectionState().isWebSocketConnected, PATIENTLY).toBe(false)
    areAnswersLost = false
    await host.restart()
  }
  isWriting = false
  await Promise.all(writers)
  // Writers finish in no fixed order, so both lists are sorted. Equal lists mean that no
  // acknowledged text is missing and that no resent one was stored twice.
  expect((await textsOf(host)).sort()).toEqual(acknowledged.sort())
})

it('ends an endless function, comes back by itself, and refuses that call to whoever sends it a third time', async () => {
  const host = await startFixtureHost()
  const client = connectClient(host)
  await client.mutation(api.notes.add, { topic: 'fault', text: 'kept' })
  // Tries all the time to grab the host's ports. That it gets none shows that the ports stay taken
  // while the room restarts.
  const squatter = squatOn(host.url, host.siteUrl)
  // The client sends its call again after each restart. The log below shows two restarts, so the
  // third sending is refused instead of ending the room once more.
  await expect(client.mutation(api.faults.provoke, { fault: 'endlessForNobody' })).rejects.toThrow('never ended')
  // The same function with the same arguments finishes for a signed-in person and isn't refused
  // along with the other caller's. It adds the one note beside `kept`.
  await host.as(ADA).mutation(api.faults.provoke, { fault: 'endlessForNobody' })
  expect(await textsOf(host, 'fault')).toEqual(['', 'kept'])
  expect(squatter.taken).toEqual([])
  const log = readFileSync(join(host.dataFolder, 'room.log'), 'utf8')
  expect(log.match(/Restarting the room, because faults:provoke never ended/g)).toHaveLength(2)
})

it('waits for a disk that takes long', async () => {
  const host = await startFixtureHost()
  // In contrast to the endless function above, a call that merely waits long is allowed to finish,
  // and its note is kept.
  await host.anonymous.mutation(api.faults.provoke, { fault: 'stall' })
  expect(await textsOf(host, 'fault')).toEqual([''])
})

it('leaves no hanging host behind when its supervisor alone is killed', async () => {
  const host = await startFixtureHost()
  // Leaves one note behind, so that the end of the test can tell it from anything that the hanging
  // call wrote.
  await host.anonymous.mutation(api.faults.provoke, { fault: 'none' })
  const lost = host.anonymous.mutation(api.faults.provoke, { fault: 'endlessForNobody' })
  // True when no answer comes within 300 ms. Any answer, whatever its status, counts as not
  // hanging.
  const hangs = () =>
    host.fetch('/', { signal: AbortSignal.timeout(300) }).then(
      () => false,
      () => true,
    )
  await expect.poll(hangs, PATIENTLY).toBe(true)
  // With no record of a room the pid becomes `NaN`, which `process.kill` rejects with an error. A
  // 0 would signal the test's own process group.
  process.kill(readLocalRoom(host.dataFolder)?.pid ?? Number.NaN, 'SIGKILL')
  await expect(lost).rejects.toThrow()
  // Can succeed only when the hanging host has let go of the port and the data.
  await host.restart()
  expect(await textsOf(host, 'fault')).toEqual([''])
})

it('keeps people, settings and scheduled functions across a restart', async () => {
  const host = await startFixtureHost()
  const ada = host.as(ADA)
  const state = () =>
    Promise.all([
      ada.query(api.notes.whoAmI),
      ...['A', 'ROOM_SEAL_KEY'].map((name) => ada.query(api.notes.setting, { name })),
    ])
  await host.setEnv({ A: 'a password' })
  // Recent writes stand in the write-ahead log. `latin1` maps each byte to one character, so the
  // search for the plain value works on a binary file.
  expect(readFileSync(join(host.dataFolder, 'room.sqlite-wal'), 'latin1')).not.toContain('a password')
  const before = await state()
  // Due after 300 ms, about when the room is being restarted. The poll below finds it exactly
  // once, whether it ran before or after.
  await ada.mutation(api.notes.addLater, { topic: 't', text: 'late', delayMs: 300 })
  await host.restart()
  expect(await state()).toEqual(before)
  await expect.poll(() => textsOf(host), PATIENTLY).toEqual(['late'])
})

it("keeps the end of a client's page when the client connects again", async () => {
  const host = await startFixtureHost()
  const client = connectClient(host)
  await client.mutation(api.notes.addMany, { topic: 't', count: 4 })
  // The first answer settles where this page ends. After the restart the server knows nothing of
  // the watch, so the client has to bring that end along when it subscribes again.
  const watch = client.onUpdate(api.notes.page, { topic: 't', paginationOpts: { cursor: null, numItems: 2 } }, () => {})
  await expect.poll(() => watch.getCurrentValue()?.page, PATIENTLY).toEqual(['3', '2'])
  await host.restart()
  await client.mutation(api.notes.add, { topic: 't', text: 'new' })
  // Three notes for a page of two: the end is still behind `2`. No poll is needed, since the
  // convex client settles a mutation once its queries show the effect.
  expect(watch.getCurrentValue()?.page).toEqual(['new', '3', '2'])
})

describe('a changed schema', () => {
  // Copies the fixture and changes its `schema.ts`. A string replaces its first occurrence, a
  // regular expression with `g` every one. If nothing matches, the copy has the old schema and the
  // test proves nothing.
  function fixtureWith(from: string | RegExp, to: string): string {
    // Inside the repository, where the copy finds `convex`.
    const folder = join(FIXTURE, '../../.cache', crypto.randomUUID())
    onTestFinished(() => rmSync(folder, { recursive: true }))
    cpSync(FIXTURE, folder, { recursive: true })
    writeFileSync(join(folder, 'schema.ts'), readFileSync(join(folder, 'schema.ts'), 'utf8').replace(from, to))
    return folder
  }

  it('fills an index anew that was dropped for a while', async () => {
    const host = await startFixtureHost()
    await host.anonymous.mutation(api.notes.addMany, { topic: 't', count: 250 })
    // Removes every index from the schema, each up to the last bracket on its line. The note added
    // next is written while no index exists.
    await host.restart({ functions: fixtureWith(/\.(index|searchIndex)\(.*\)/g, '') })
    await host.anonymous.mutation(api.notes.add, { topic: 't', text: 'unindexed' })
    await host.restart()
    // The 250 notes from before and the one from in between are all found through the index again,
    // and the search finds the latter by its word.
    expect(await textsOf(host)).toHaveLength(251)
    expect(await host.anonymous.query(api.notes.search, { topic: 't', words: 'unindexed' })).toEqual(['unindexed'])
  })

  it("is refused when a stored document doesn't fit it, and nothing is lost", async () => {
    const host = await startFixtureHost()
    await host.anonymous.mutation(api.notes.add, { topic: 't', text: 'kept' })
    const functions = fixtureWith('text: v.string()', 'text: v.number()')
    await expect(host.restart({ functions })).rejects.toThrow(/of notes doesn't fit.*`text` must be of type number/)
    // Going back to the old schema works, so the refused start changed nothing in the data.
    await host.restart()
    expect(await textsOf(host)).toEqual(['kept'])
  })
})

describe('it ends with one sentence', () => {
  it('when another room runs on the same data', async () => {
    const host = await startFixtureHost()
    // Exit code 3 stands for a room that runs already, other failures below end with 1. The
    // running room goes on answering afterwards.
    expect(await varloRoom(host.dataFolder, 'start')).toEqual({
      code: 3,
      stdout: '',
      stderr: oneSentence('already running'),
    })
    expect(await textsOf(host)).toEqual([])
  })

  it('when its port is taken, and gives the owner key to no stranger there', async () => {
    const host = await startFixtureHost()
    await host.kill()
    const heard: unknown[] = []
    // Takes the room's port and answers each request with a proof that isn't one. It notes the
    // address and headers of what it hears, which are searched for the owner key at the end.
    const stranger = createServer((request, response) => {
      heard.push(request.url, request.headers)
      response.end('{"proof":"none"}')
    })
    onTestFinished(() => void stranger.close())
    const { port } = new URL(host.siteUrl)
    await once(stranger.listen(Number(port), '127.0.0.1'), 'listening')

    const token = await varloRoom(host.dataFolder, 'token', '--name', ADA.name, '--email', ADA.email)
    expect(token).toEqual({ code: 1, stdout: '', stderr: oneSentence(`port ${port}, but another program uses it`) })
    expect(JSON.stringify(heard)).not.toContain(readFileSync(host.ownerKeyFile, 'utf8'))
  })

  it.each([
    ['at its start', 0],
    ['in the middle', 0.5],
  ])('when its database is damaged %s, which it leaves as it is', async (_where, share) => {
    const host = await startFixtureHost()
    await host.anonymous.mutation(api.notes.addMany, { topic: 't', count: 500 })
    // The file must be at rest before it is damaged, or the running room could write over the
    // damage.
    await stopLocalRoom(host.dataFolder)
    const path = join(host.dataFolder, 'room.sqlite')
    const bytes = readFileSync(path)
    // `fill` changes `bytes` itself and returns it, so `bytes` is the damaged content from here
    // on. The last check compares the file with it: the failed start repaired and overwrote
    // nothing.
    writeFileSync(path, bytes.fill(7, bytes.length * share, bytes.length * share + 16_384))
    expect(await varloRoom(host.dataFolder, 'start')).toEqual({
      code: 1,
      stdout: '',
      stderr: oneSentence('is damaged'),
    })
    expect(readFileSync(path).equals(bytes)).toBe(true)
  })
})

// The last column is what takes the file's place, with `undefined` for no file at all.
it.each<[string, string, string | undefined]>([
  ['lost its database', 'room.sqlite', undefined],
  ['has an empty database', 'room.sqlite', ''],
  ['has an unreadable key', 'owner.key', 'garbage '.repeat(8)],
])('takes a folder that %s for a damaged room, not for a new one', async (_how, name, text) => {
  const host = await startFixtureHost()
  await host.anonymous.mutation(api.notes.add, { topic: 't', text: 'kept' })
  await stopLocalRoom(host.dataFolder)
  const path = join(host.dataFolder, name)
  const sound = readFileSync(path)
  rmSync(path)
  if (text !== undefined) writeFileSync(path, text)
  const start = await varloRoom(host.dataFolder, 'start')
  expect(start).toEqual({ code: 1, stdout: '', stderr: oneSentence(`${name}.*damaged|damaged.*${name}`) })
  // Puts the right bytes back. That the note is still there shows that the failed start set up no
  // new room in the folder.
  writeFileSync(path, sound)
  await host.restart()
  expect(await textsOf(host)).toEqual(['kept'])
})

it.skipIf(process.platform === 'win32')(
  'refuses writes on a full disk, goes on reading and loses nothing',
  async () => {
    const host = await startFixtureHost()
    await host.kill()
    const start = [
      PROGRAM,
      'start',
      '--data',
      host.dataFolder,
      '--functions',
      join(host.dataFolder, 'test-functions.json'),
    ]
    // `ulimit -f` limits the size of each file that the process writes and so plays the full disk.
    // `exec` puts the program in the shell's place and the limit stays. The block size depends on
    // the shell: 4000 blocks are 2,048,000 bytes at 512 and 4,096,000 at 1024.
    const cramped = spawn('sh', ['-c', 'ulimit -f 4000 && exec "$@"', 'sh', process.execPath, ...start])
    await once(cramped.stdout, 'data')
    const refusal = { data: { code: 'internal', message: expect.stringContaining('is full: free some space') } }

    await host.anonymous.mutation(api.notes.add, { topic: 't', text: 'before' })
    // Ten notes of 500,000 characters exceed the limit with either block size.
    const tooMuch = host.anonymous.mutation(api.notes.addMany, { topic: 't', count: 10, length: 500_000 })
    await expect(tooMuch).rejects.toMatchObject(refusal)
    const uploadAddress = await host.anonymous.mutation(api.work.uploadAddress)
    // Just above the larger of the two possible limits. The answer is wrapped in `data` below so
    // that the same `refusal` fits both.
    const upload = await fetch(uploadAddress, { method: 'POST', body: new Uint8Array(4_200_000) })
    expect({ data: await upload.json() }).toEqual(refusal)
    // A small write still goes through, so one refusal doesn't make the room read-only.
    await host.anonymous.mutation(api.notes.add, { topic: 't', text: 'after' })
    await host.restart()
    expect(await textsOf(host)).toEqual(['after', 'before'])
  },
)

describe('whoever needs the room', () => {
  function newDataFolder(): string {
    // Returns a path without making the folder. The cleanup stops the room before it deletes, as a
    // running one still has its files there.
    const dataFolder = join(tmpdir(), `varlo-room-${crypto.randomUUID()}`)
    onTestFinished(() => stopLocalRoom(dataFolder).then(() => rmSync(dataFolder, { recursive: true })))
    return dataFolder
  }

  const askForToken = (dataFolder: string) => varloRoom(dataFolder, 'token', '--name', ADA.name, '--email', ADA.email)

  it('starts it, also when several do at once, and finds it on the same port after a stop', async () => {
    const dataFolder = newDataFolder()
    const make = () => ensureLocalRoom(dataFolder, { mayMake: true })
    // Two starts race for one new folder. `launchRoom` may lose, so its failure is ignored, while
    // `make` has to succeed either way.
    await Promise.all([make(), launchRoom(dataFolder).catch(() => {})])
    await stopLocalRoom(dataFolder)
    const asks = [askForToken(dataFolder), askForToken(dataFolder)]
    // The room is stopped, so all three have to start it or wait for whoever does, and they must
    // end up with the same one.
    const [room, ...tokens] = await Promise.all([ensureLocalRoom(dataFolder), ...asks])
    expect(readLocalRoom(dataFolder)).toEqual(room)
    expect((await varloRoom(dataFolder, 'stop')).stdout).toBe('The room has stopped.\n')
    expect(await runningLocalRoom(dataFolder)).toBeUndefined()

    // The port outlives the stop, and so do the tokens: those handed out before are still accepted
    // below.
    expect((await ensureLocalRoom(dataFolder)).url).toBe(room.url)
    for (const { stdout } of tokens) {
      const headers = { authorization: `Bearer ${stdout.trim()}` }
      const me = await fetch(`${room.siteUrl}/api/v1/call`, { method: 'POST', headers, body: '{"fn":"people.me"}' })
      expect(await me.json()).toMatchObject({ result: ADA })
    }
  })

  it('starts it again also after a stop, which says so', async () => {
    const dataFolder = newDataFolder()
    let isMissed = true
    // As an open window does.
    const missing = (async () => {
      for (; isMissed; await sleep(100)) await ensureLocalRoom(dataFolder, { mayMake: true })
    })()
    const stop = async () => (await varloRoom(dataFolder, 'stop')).stderr
    // A single stop may finish before the loop has started the room again, so it is repeated until
    // one notices.
    await expect
      .poll(stop, PATIENTLY)
      .toBe('Something has started it again, as an open window does: close the app first.\n')
    isMissed = false
    // The loop must be over before the cleanup stops the room, or it would start another one.
    await missing
  })

  it('reads how far it is in updating its data, and waits', async () => {
    const dataFolder = newDataFolder()
    await ensureLocalRoom(dataFolder, { mayMake: true })
    await stopLocalRoom(dataFolder)
    const progress = join(dataFolder, 'room.progress')
    // Pretends that a live process, the test's own, is in the middle of an update. The share of
    // 0.428 is shown as 42 %, rounded down.
    writeFileSync(progress, JSON.stringify({ pid: process.pid, share: 0.428 }))
    const token = askForToken(dataFolder)
    await once(token.program.stderr as Readable, 'data')
    // Gives the command time to do something wrong. It must not start a room while the update
    // seems to run.
    await sleep(1000)
    expect(await runningLocalRoom(dataFolder)).toBeUndefined()
    rmSync(progress)
    // The message stands there once, although the command kept waiting, and the token is given out
    // once the progress file is gone.
    expect(await token).toMatchObject({ code: 0, stderr: 'The room is being updated: 42 %\n' })
  })

  it('gets a new one in place of a room whose functions were built anew', async () => {
    const host = await startFixtureHost()
    const before = await ensureLocalRoom(host.dataFolder)
    // Changing the time of the functions file alone is enough to make it look newly built. The
    // room is then replaced: same address, another process.
    utimesSync(join(host.dataFolder, 'test-functions.json'), 1, 1)
    const after = await ensureLocalRoom(host.dataFolder)
    expect([after.url === before.url, after.pid === before.pid]).toEqual([true, false])
    expect((await host.fetch('/api/v1/functions')).status).toBe(401)
  })
})

it('starts also when what was compiled ahead is damaged or cannot be read', async () => {
  const host = await startFixtureHost()
  const functionsFile = join(host.dataFolder, 'test-functions.json')
  const codeFile = `${functionsFile}.code`
  const code = compileAhead(JSON.parse(readFileSync(functionsFile, 'utf8')))
  // Zeroes the second half and keeps the beginning, so the damage doesn't show at the start of the
  // file.
  writeFileSync(codeFile, code.fill(0, code.length / 2))
  await host.restart()
  expect(await textsOf(host)).toEqual([])
  rmSync(codeFile)
  // A folder of that name exists but can't be read as a file, which is another failure than a
  // missing file.
  mkdirSync(codeFile)
  await host.restart()
  expect(await textsOf(host)).toEqual([])
})

it('ends when its data folder is deleted', async () => {
  const host = await startFixtureHost()
  rmSync(host.dataFolder, { recursive: true })
  // Any HTTP answer means that the room still runs, a failed connection that it is gone.
  await expect.poll(() => host.fetch('/').catch(() => 'gone'), PATIENTLY).toBe('gone')
  // On its way out the room must not create the folder again, for instance by writing to its log.
  expect(existsSync(host.dataFolder)).toBe(false)
})
