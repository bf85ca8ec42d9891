// A holder's pipes. The table of processes lives in the test, which says what to answer.
import { createInterface } from 'node:readline'

createInterface(process.stdin)
  .on('line', (line) => process.send(line))
  .on('close', () => process.exit(0))
process.on('message', (text) => process.stdout.write(text))
