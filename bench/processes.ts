import { execFileSync, spawnSync } from 'node:child_process'
import { expect } from 'vitest'
import { percentile, timeEach } from './figures'

export const NOTHING = ['-e', '0']

/** Median times of whole processes. They take turns, so that a busy moment of the machine weighs on all alike. */
export async function timeProcesses(
  rounds: number,
  env: NodeJS.ProcessEnv,
  commands: string[][],
  input = '',
): Promise<number[]> {
  const samples = await timeEach(rounds * commands.length, (index) => {
    const { status, stderr } = spawnSync(process.execPath, commands[index % commands.length], { env, input })
    expect([status, String(stderr)]).toEqual([0, ''])
  })
  return commands.map((_, place) =>
    percentile(
      samples.filter((_, index) => index % commands.length === place),
      50,
    ),
  )
}

export function residentMb(pid: number | undefined): number {
  return Number(execFileSync('ps', ['-o', 'rss=', '-p', `${pid}`])) / 1000
}
