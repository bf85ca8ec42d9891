import { Lexer, type Token } from 'marked'

// More than the longest document of ordinary text takes.
const MAX_STEPS = 40_000_000
const STEPS_PER_BLOCK_CHARACTER = 8
const STEPS_PER_LINE = 250
const INLINE_MARKS = /[*_~[<`]/g

export interface ReadingBudget {
  steps: number
}

/** For a text that is read in parts. */
export function newBudget(): ReadingBudget {
  return { steps: MAX_STEPS }
}

/** GitHub-flavoured. Nothing for a text so tangled that reading it would hold up the room or a window. */
export function markdownTokens(markdown: string, budget = newBudget()): Token[] | undefined {
  try {
    return new BoundedLexer(budget).lex(markdown)
  } catch {
    return undefined
  }
}

/** Each mark that is never closed makes the lexer search the rest of its paragraph, and each level reads all again. */
class BoundedLexer extends Lexer {
  constructor(private readonly budget: ReadingBudget) {
    super({ gfm: true })
  }

  override blockTokens<Tokens extends Token[]>(source: string, tokens?: Tokens, wasClipped?: boolean) {
    this.spend(source.length * STEPS_PER_BLOCK_CHARACTER + source.split('\n').length * STEPS_PER_LINE)
    return super.blockTokens(source, tokens, wasClipped) as Tokens
  }

  override inlineTokens(source: string, tokens?: Token[]): Token[] {
    const marks = source.match(INLINE_MARKS)?.length ?? 0
    this.spend(marks * (source.length + 8 * marks))
    return super.inlineTokens(source, tokens)
  }

  private spend(steps: number): void {
    this.budget.steps -= steps
    if (this.budget.steps < 0) throw new Error('This Markdown takes too long to read.')
  }
}
