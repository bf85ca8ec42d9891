/** The pieces from `from` to `to` become those from `newFrom` to `newTo`. */
export interface Change {
  from: number
  to: number
  newFrom: number
  newTo: number
}

// Comparing each piece with each other takes as many steps.
const MAX_PAIRS = 1_000_000
const ROW_OR_ITEM = /^\s*(?:[|>]|[-*+]\s|\d+[.)]\s)/

/** What turns one list into the other, in order, and leaves alone what both have. */
export function changesBetween(before: readonly string[], after: readonly string[]): Change[] {
  const shorter = Math.min(before.length, after.length)
  let start = 0
  while (start < shorter && before[start] === after[start]) start++
  let end = 0
  while (end < shorter - start && before.at(-1 - end) === after.at(-1 - end)) end++

  const changes: Change[] = []
  let [from, newFrom] = [start, start]
  const addUpTo = (to: number, newTo: number) => {
    if (to > from || newTo > newFrom) changes.push({ from, to, newFrom, newTo })
    ;[from, newFrom] = [to + 1, newTo + 1]
  }
  const middle = before.slice(start, before.length - end)
  const newMiddle = after.slice(start, after.length - end)
  for (const [index, newIndex] of commonPieces(middle, newMiddle)) addUpTo(start + index, start + newIndex)
  addUpTo(before.length - end, after.length - end)
  return changes
}

/** Where a place in a text is after someone else changed the text around it. */
export function movedPlace(place: number, before: string, after: string): number {
  // Else a new paragraph would begin right before the first word of someone else's.
  if (place === before.length && before.endsWith('\n\n') && after.endsWith('\n\n')) return after.length
  const [lines, newLines] = [linesOf(before), linesOf(after)]
  const [starts, newStarts] = [startsOf(lines), startsOf(newLines)]
  let shift = 0
  for (const { from, to, newFrom, newTo } of changesBetween(lines, newLines)) {
    const [start = 0, end = 0, newStart = 0, newEnd = 0] = [
      starts[from],
      starts[to],
      newStarts[newFrom],
      newStarts[newTo],
    ]
    if (place < start) break
    if (place < end || (place === end && end === before.length)) {
      return newStart + placeWithin(place - start, before.slice(start, end), after.slice(newStart, newEnd))
    }
    shift = newEnd - end
  }
  return place + shift
}

/** What two people made of one text, both whole. Nothing where they changed the same line. */
export function mergedText(base: string, mine: string, theirs: string): string | undefined {
  const [lines, myLines, theirLines] = [base, mine, theirs].map((text) => linesOf(text && `${withoutEnd(text)}\n`))
  if (!lines || !myLines || !theirLines) return undefined
  const changes = [
    ...changesBetween(lines, theirLines).map((change) => ({ ...change, lines: theirLines })),
    ...changesBetween(lines, myLines).map((change) => ({ ...change, lines: myLines })),
  ].sort((a, b) => a.from - b.from || a.to - b.to)

  const merged: string[] = []
  let done = 0
  for (const { from, to, newFrom, newTo, lines: changed } of changes) {
    if (from < done) return undefined
    merged.push(...lines.slice(done, from))
    const added = changed.slice(newFrom, newTo)
    // Else the one's new words would go on in the other's paragraph. A blank line would end a table, though.
    const isBeside = from === to && from === done && !isBlank(merged.at(-1)) && !isBlank(added[0])
    const isNextRow = ROW_OR_ITEM.test(added[0] ?? '') && !isBlank(lines[from - 1])
    if (isBeside && !isNextRow) merged.push('\n')
    merged.push(...added)
    done = to
  }
  // Whoever is about to write on has made room for it at the end.
  return [...merged, ...lines.slice(done), mine.slice(withoutEnd(mine).length + 1)].join('')
}

/** Without the last line's end and the empty lines behind it. */
function withoutEnd(text: string): string {
  const end = text.indexOf('\n', text.trimEnd().length)
  return end < 0 ? text : text.slice(0, end)
}

function isBlank(line = ''): boolean {
  return line.trim() === ''
}

function placeWithin(place: number, before: string, after: string): number {
  const shorter = Math.min(before.length, after.length)
  let start = 0
  while (start < shorter && before[start] === after[start]) start++
  if (place <= start) return place
  let end = 0
  while (end < shorter - start && before.at(-1 - end) === after.at(-1 - end)) end++
  return after.length - Math.min(end, before.length - place)
}

function startsOf(lines: string[]): number[] {
  const starts = [0]
  for (const line of lines) starts.push((starts.at(-1) ?? 0) + line.length)
  return starts
}

function linesOf(text: string): string[] {
  return text === '' ? [] : text.split(/(?<=\n)/)
}

/** The longest row of pieces that both lists have in the same order. */
function commonPieces(before: string[], after: string[]): [number, number][] {
  const width = after.length + 1
  if (before.length * after.length > MAX_PAIRS) return []
  const lengths = new Uint32Array((before.length + 1) * width)
  const length = (index: number, newIndex: number) => lengths[index * width + newIndex] ?? 0
  for (let index = before.length - 1; index >= 0; index--) {
    for (let newIndex = after.length - 1; newIndex >= 0; newIndex--) {
      lengths[index * width + newIndex] =
        before[index] === after[newIndex]
          ? length(index + 1, newIndex + 1) + 1
          : Math.max(length(index + 1, newIndex), length(index, newIndex + 1))
    }
  }
  const pairs: [number, number][] = []
  for (let index = 0, newIndex = 0; length(index, newIndex) > 0; ) {
    if (before[index] === after[newIndex]) pairs.push([index++, newIndex++])
    else if (length(index + 1, newIndex) >= length(index, newIndex + 1)) index++
    else newIndex++
  }
  return pairs
}
