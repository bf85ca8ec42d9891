// An agent waits for a hook at every tool call, so it goes around all other commands.
import { codexHook } from './commands/codexHook'
import { hook } from './commands/hook'
import { runProgram } from './commands/program'

const [name = '', ...words] = process.argv.slice(2)
if (name === 'hook') await runProgram(() => hook(words))
else if (name === 'codex-hook') await runProgram(() => codexHook(words))
else await (await import('./cli')).runCommandLine(name, words)
