import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { Interruption, ROOT } from './steps.mjs'

const SIGNALS = ['SIGINT', 'SIGTERM', 'SIGHUP']

/**
 * An interrupted npm goes on to the end of its step, which may take minutes, and then takes away all that it installed,
 * by then from under the next one. So it is ended at once: what is there without a stamp counts for nothing.
 */
export async function npmSucceeds(args, options = {}) {
  const [program, words, shell] = findNpm(args)
  const npm = spawn(program, words, { cwd: ROOT, stdio: 'inherit', shell, ...options })
  let isInterrupted = false
  const interrupt = () => {
    isInterrupted = true
    npm.kill('SIGKILL')
  }
  for (const signal of SIGNALS) process.on(signal, interrupt)
  const [code] = await once(npm, 'exit').catch(() => [1])
  for (const signal of SIGNALS) process.off(signal, interrupt)
  if (isInterrupted) throw new Interruption()
  return code === 0
}

/** The npm that runs us names its script. On Windows any other can only be started through a shell, which outlives it. */
function findNpm(args) {
  const script = process.env.npm_execpath ?? ''
  if (/npm-cli\.js$/.test(script)) return [process.execPath, [script, ...args], false]
  return ['npm', args, process.platform === 'win32']
}
