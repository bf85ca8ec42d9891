/*
 * Gives the tests rooms, hosts, clients, folders and program runs that clean up after themselves.
 * Whatever needs an end is registered with `onTestFinished` as soon as it exists, so it also goes
 * when the test fails. Because of that, those helpers have to be called while a test runs, not
 * while a module loads.
 */
import { execFile } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { promisify } from 'node:util'
import { ConvexClient, type ConvexClientOptions } from 'convex/browser'
import { expect, onTestFinished } from 'vitest'
import { openTestRoom, startTestHost, type TestHost, type TestRoom } from '../src/testing'
import { api, type DataModel } from './fixture/server'

export const FIXTURE = fileURLToPath(new URL('./fixture', import.meta.url))
export const ADA = { name: 'Ada', email: 'ada@example.com' }
/**
 * For `expect.poll`: looks every 10 ms and gives up after 20 seconds, so a slow machine costs time
 * but no failure.
 */
export const PATIENTLY = { timeout: 20_000, interval: 10 }

export async function openFixtureRoom(): Promise<TestRoom<DataModel>> {
  const room = await openTestRoom<DataModel>({ functions: FIXTURE })
  onTestFinished(() => room.close())
  return room
}

export async function tickLabels(room: TestRoom<DataModel>): Promise<string[]> {
  const ticks = await room.run((ctx) => ctx.db.query('ticks').collect())
  return ticks.map((tick) => tick.label)
}

export async function startFixtureHost(functions = FIXTURE): Promise<TestHost> {
  const host = await startTestHost({ functions })
  onTestFinished(() => host.stop())
  return host
}

/** An empty folder that goes when the test is over. */
export function temporaryFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'varlo-room-'))
  // `force` keeps the cleanup from failing when the test has removed the folder itself.
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  return folder
}

/** Another user's program that waits for these ports to be free. */
export function squatOn(...addresses: string[]) {
  const taken: string[] = []
  const servers = addresses.map((address) => {
    // Tries the port again a millisecond after each failure, for as long as another program holds
    // it. `unref` lets the process end in spite of a waiting attempt.
    const listen = () => void server.listen(Number(new URL(address).port), '127.0.0.1')
    const server = createServer()
      .on('listening', () => taken.push(address))
      .on('error', () => setTimeout(listen, 1).unref())
    listen()
    return server
  })
  // The retrying listener goes first, or an error during the cleanup would start another attempt.
  // The empty one stands in because Node throws an `error` event that nobody listens to.
  onTestFinished(() => {
    for (const server of servers)
      server
        .removeAllListeners('error')
        .on('error', () => {})
        .close()
  })
  return { taken }
}

export function connectClient({ url }: TestHost, options?: ConvexClientOptions): ConvexClient {
  const client = new ConvexClient(url, { logger: false, ...options })
  onTestFinished(() => client.close())
  return client
}

export const PROGRAM = fileURLToPath(new URL('../bin/varlo-room.js', import.meta.url))

/**
 * Runs the program to its end and resolves also when it fails, so that tests can compare the exit
 * code along with the output. `program` is the child process, for those who must read from it
 * before it ends.
 */
export function varloRoom(dataFolder: string, ...args: string[]) {
  const running = promisify(execFile)(process.execPath, [PROGRAM, ...args, '--data', dataFolder])
  const result = running.then(
    ({ stdout, stderr }) => ({ code: 0 as unknown, stdout, stderr }),
    ({ code, stdout, stderr }) => ({ code: code as unknown, stdout: String(stdout), stderr: String(stderr) }),
  )
  return Object.assign(result, { program: running.child })
}

export const textsOf = (host: TestHost, topic = 't') => host.anonymous.query(api.notes.latest, { topic, count: 8000 })
/**
 * Matches one line that ends with a full stop and a line break. `about` goes in as the source of a
 * regular expression.
 */
export const oneSentence = (about: string) => expect.stringMatching(new RegExp(`^[^\\n]*${about}[^\\n]*\\.\\n$`))
