import { execFile } from 'node:child_process'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import type { TestHost } from '@varlo/room-host/testing'
import { REPOSITORY } from './startedProgram'

/** The real command line, as the agent with that key. Gives what it printed. */
export async function runVarlo(host: TestHost, key: string, args: string[]): Promise<string> {
  const home = await mkdtemp(join(tmpdir(), 'varlo-home-'))
  const env = { VARLO_HOME: home, VARLO_URL: host.siteUrl, VARLO_AGENT_KEY: key }
  try {
    const program = join(REPOSITORY, 'packages/zozu-client/bin/varlo.js')
    return (await promisify(execFile)(process.execPath, [program, ...args], { env })).stdout
  } finally {
    await rm(home, { recursive: true, force: true })
  }
}
