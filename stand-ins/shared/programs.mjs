import { spawn } from 'node:child_process'

const running = new Set()

/** With `args` the command is a program, without it a line for the shell. */
export function runProgram({ command, args, env, input = '', timeoutMs, signal }) {
  const child = spawn(command, args ?? [], {
    shell: !args,
    env: { ...process.env, ...env },
    timeout: timeoutMs,
    signal,
  })
  const output = { stdout: '', stderr: '' }
  running.add(child)
  for (const name of ['stdout', 'stderr']) child[name].setEncoding('utf8').on('data', (text) => (output[name] += text))
  // A hook need not read its input.
  child.stdin.on('error', () => {}).end(input)
  return new Promise((resolve) => {
    child.on('error', (error) => resolve({ code: 127, stdout: '', stderr: error.message }))
    child.on('close', (code) => resolve({ code, ...output }))
  }).finally(() => running.delete(child))
}

export function stopPrograms() {
  for (const child of running) child.kill()
}
