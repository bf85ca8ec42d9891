import { spawn } from 'node:child_process'
import { once } from 'node:events'
import type { Env } from '../home'
import { homeWords, keeperProgram } from '../self'
import { processTable, words } from './processTable'

export const KEEPER_COMMAND = 'joined-keeper'

/** In a process group of its own, so that it outlives the join and the tool call that ran it. */
export async function startKeeperProcess(key: string, env: Env): Promise<void> {
  const keeper = keeperProgram(env)
  const args = [...keeper.args, KEEPER_COMMAND, key, ...homeWords(env)]
  const child = spawn(keeper.program, args, { env: keeper.env, detached: true, stdio: 'ignore', windowsHide: true })
  child.unref()
  await once(child, 'spawn')
}

export async function stopKeeper(pid: number | undefined, key: string): Promise<void> {
  if (pid === undefined || pid === process.pid || !(await isKeeper(pid, key))) return
  try {
    process.kill(pid, 'SIGTERM')
  } catch {
    // It has just ended by itself.
  }
}

/** A saved process number may belong to another program by now, so its command line has to say that it is this keeper. */
export async function isKeeper(pid: number, key: string): Promise<boolean> {
  const commandLine = words((await processTable()(pid))?.args ?? '')
  return commandLine.includes(KEEPER_COMMAND) && commandLine.includes(key)
}
