// Loaded into the Node programs of a sandboxed command: like Codex's sandbox, it refuses them every connection.
import { Socket } from 'node:net'

Socket.prototype.connect = function () {
  process.nextTick(() => this.destroy(Object.assign(new Error('connect EPERM'), { code: 'EPERM' })))
  return this
}
