import { spawnExecutable } from '@varlo/bridge/platform'

// Starts a program as the bridge does, and prints what it prints.
const [program = '', ...words] = process.argv.slice(2)
spawnExecutable(program, words, { stdio: ['ignore', 'pipe', 'inherit'] }).stdout?.pipe(process.stdout)
