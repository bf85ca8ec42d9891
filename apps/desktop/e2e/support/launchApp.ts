import { claimInstanceSocket } from '../../src/main/shell/chromium/instanceSocket'

// A launch of the app on a data folder, without a window. The running one quits when another comes with the word `anew`.
const [dataFolder = '', word = ''] = process.argv.slice(2)

const isFirst = await claimInstanceSocket(dataFolder, [word], ([given]) => {
  console.log(`heard ${given}`)
  if (given === 'anew') setTimeout(() => process.exit(), 200)
  return given !== 'anew'
})
console.log(isFirst ? `opened ${word}` : `handed over ${word}`)
if (word === 'anew') process.exit()
