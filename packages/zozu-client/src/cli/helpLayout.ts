import { type Command, Help, type HelpConfiguration } from 'commander'

/** What a room function's command shows in its module's list, in place of the parser's own term. */
export const SUBCOMMAND_TERMS = new WeakMap<Command, string>()

const MAX_TERM_COLUMNS = 30

const usual = new Help()

/** The parser pads every term to the longest, and a function's can be longer than the screen is wide. */
export const HELP_LAYOUT: HelpConfiguration = {
  subcommandTerm: (command) => SUBCOMMAND_TERMS.get(command) ?? usual.subcommandTerm(command),
  padWidth: (command, help) => Math.min(usual.padWidth(command, help), MAX_TERM_COLUMNS),
  formatItem(term, columns, description, help) {
    const item = (shown: string) => usual.formatItem.call(help, shown, columns, description, help)
    return term.length > columns && description ? `  ${term}\n${item('')}` : item(term)
  },
}
