const IS_WINDOWS = process.platform === 'win32'
const ENDS_COMMAND = ';&|()<>'

/** The words of the first command in a line. On Windows a backslash is part of a path, not an escape. */
export function shellWords(command: string, windows = IS_WINDOWS): string[] {
  const words: string[] = []
  let word: string | undefined
  let quote: string | undefined
  for (let index = 0; index < command.length; index++) {
    const character = command.charAt(index)
    if (character === quote) quote = undefined
    else if (character === '\\' && !windows && quote !== "'") {
      if (++index < command.length) word = (word ?? '') + command.charAt(index)
    } else if (quote) word += character
    else if (character === '"' || character === "'") {
      quote = character
      word ??= ''
    } else if (ENDS_COMMAND.includes(character)) break
    else if (!/\s/.test(character)) word = (word ?? '') + character
    else if (word !== undefined) {
      words.push(word)
      word = undefined
    }
  }
  return word === undefined ? words : [...words, word]
}

export function isCommand(command: string, executable: string, windows = IS_WINDOWS): boolean {
  if (!windows) return shellWords(command, false)[0]?.split('/').at(-1) === executable
  const [program = ''] = shellWords(command.replace(/^\s*&\s*/, ''), true)
  return program.toLowerCase().replace(/^.*[/\\]|\.(exe|cmd|bat)$/g, '') === executable
}

export function targetFlag(command: string, flag: string): string | undefined {
  const words = shellWords(command)
  if (words.includes(flag)) return words[words.indexOf(flag) + 1]
  return words.find((word) => word.startsWith(`${flag}=`))?.slice(flag.length + 1)
}
