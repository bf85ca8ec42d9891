#!/usr/bin/env node
const [major, minor] = process.versions.node.split('.').map(Number)

if (major > 20 || (major === 20 && minor >= 19)) await import('../dist/varlo-room.js')
else {
  console.error(`The room needs Node.js 20.19 or later, and this is ${process.versions.node}: install a newer one.`)
  process.exitCode = 1
}
