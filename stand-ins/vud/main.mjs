#!/usr/bin/env node
// The command line of the stand-in. Its server is the one that `-S` names.
const words = process.argv.slice(2)
const server = words[words.indexOf('-S') + 1]

try {
  const answer = await fetch(server, { method: 'POST', body: JSON.stringify({ words, env: process.env }) })
  for await (const chunk of answer.body) process[answer.ok ? 'stdout' : 'stderr'].write(chunk)
  process.exitCode = answer.ok ? 0 : 2
} catch {
  console.error('No Vud server is running.')
  process.exitCode = 1
}
