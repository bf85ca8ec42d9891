#!/usr/bin/env node
// The command line of the stand-in. Its server is the one that `-S` names.
import { post } from '../shared/post.mjs'

const words = process.argv.slice(2)
const server = words[words.indexOf('-S') + 1]

try {
  const answer = await post(server, JSON.stringify({ words, env: process.env }))
  process.exitCode = answer.statusCode === 200 ? 0 : 2
  for await (const chunk of answer) process[process.exitCode ? 'stderr' : 'stdout'].write(chunk)
} catch {
  console.error('No Vud server is running.')
  process.exitCode = 1
}
