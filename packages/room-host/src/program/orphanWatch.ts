import { Worker } from 'node:worker_threads'

const LOOK_EVERY_MS = 1000
const CLOSE_WAIT_MS = 3000

const WATCH = `
  const { workerData: supervisor } = require('node:worker_threads')
  const kill = () => process.kill(process.pid, 'SIGKILL')
  setInterval(() => process.ppid !== supervisor && setTimeout(kill, ${CLOSE_WAIT_MS}), ${LOOK_EVERY_MS})`

/**
 * Ends this process once its supervisor is gone. It takes a thread of its own: a host that hangs in an endless
 * function notices nothing, and would keep the database's lock from every room after it.
 */
export function watchForOrphaning(): void {
  new Worker(WATCH, { eval: true, workerData: process.ppid }).unref()
}
