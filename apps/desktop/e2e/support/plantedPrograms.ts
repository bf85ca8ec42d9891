import { spawnExecutable } from '@varlo/bridge/platform'
import { programOutput } from '@varlo/zozu-client/joined/programOutput'

// Starts git from a folder that has one of its own, once as `varlo` does and once as the bridge, and prints what ran.
process.chdir(process.argv[2] ?? '')
const words = ['-p', '"planted"']
console.log(await programOutput('git', words, 10_000))
spawnExecutable('git', words, { stdio: 'inherit' }).on('error', () => console.log('missing'))
