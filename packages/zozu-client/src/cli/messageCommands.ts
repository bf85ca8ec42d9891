import { resolve } from 'node:path'
import { isatty } from 'node:tty'
import { textNote, textOfInput, withText } from '@varlo/protocol/answerForm'
import { readTextInput } from '@varlo/protocol/node/standardInput'
import type { Command } from 'commander'
import { v } from 'convex/values'
import { postOnce } from '../client/postOnce'
import type { Upload } from '../client/zozuClient'
import { hasCode, usageError } from '../errors'
import { claimMessages, formatDeliveries, settleTaken } from '../joined/claims'
import { asRun } from '../joined/leaving'
import { saveMessageFiles, vMessageFiles } from '../joined/savedFiles'
import { plural } from '../plural'
import type { CommandContext } from './context'
import { fileOption } from './options'
import { requireJoin } from './sessionOfCommand'

interface PostOptions {
  stdin?: boolean
  file?: string[]
}

const MAX_FILES = 10
const FILE_HELP = `a file or image to send with the message; repeat for each, up to ${MAX_FILES}`
const LOOKS_LIKE_OPTION = /^--?[a-z][\w-]*(=|$)/i
const vPosted = v.object({ place: v.string(), label: v.string(), messageId: v.string() })

/** How a joined session talks in the room, as its run. */
export function addMessageCommands(program: Command, context: CommandContext): void {
  const say = program
    .command('say [text...]')
    .description(
      'Post as this joined run in a place, such as "#payments", or in its Pair (pair). Send files with --file PATH',
    )
    .addHelpText('after', textHelp('varlo say --in "#payments"'))
    .requiredOption(
      '--in <place>',
      "a channel's name, such as #general, or its channelId; pair, or a pairId, for its Pair",
    )
  withPostOptions(say).action((words: string[], options: PostOptions & { in: string }) =>
    sayWithFiles(context, { in: options.in }, words, options),
  )

  const reply = program
    .command('reply <messageId> [text...]')
    .description('Answer a message as this joined run, in its place and thread. Send files with --file PATH')
    .addHelpText('after', textHelp('varlo reply MESSAGE_ID'))
  withPostOptions(reply).action((replyTo: string, words: string[], options: PostOptions) =>
    sayWithFiles(context, { replyTo }, words, options),
  )

  program
    .command('download <messageId>')
    .description("Save a Pair message's files and images for this joined run, and print where each one went (ADR 0048)")
    .option('--dir <folder>', "the folder to save them in (default: a new private folder in the system's temp folder)")
    .action((messageId: string, { dir }: { dir?: string }) => download(context, messageId, dir))
}

export function addInboxCommand(program: Command, context: CommandContext): void {
  program
    .command('inbox')
    .description('The new messages for this joined run, marked read (varlo inbox get is your own Inbox)')
    .action(async () => {
      const join = await requireJoin(context, '; your own Inbox is `varlo inbox get`')
      await asRun(join, async (client) => {
        const taken = await claimMessages(client, 'mid_task')
        if (taken.messages.length === 0) return context.print(taken, `No new messages for ${join.session.label}.`)
        const rest = taken.waiting > 0 ? `\n\n${taken.waiting} more wait: run varlo inbox again.` : ''
        await context.print(taken, formatDeliveries(taken) + rest)
        await settleTaken(client, taken, 'ack')
      })
    })
}

function textHelp(command: string): string {
  return `\n${withText(command)}\nWith --file, this text needs --stdin.`
}

function withPostOptions(command: Command): Command {
  return takingDashes(command)
    .option('--stdin', 'read the text from standard input, which is also done when neither a text nor a file is given')
    .option('--file <path>', FILE_HELP, (path: string, earlier: string[] = []) => [...earlier, path])
}

/** A Markdown list begins with a dash, as an option does. A mistyped option must still not be posted. */
function takingDashes(command: Command): Command {
  const parse = command.parseOptions.bind(command)
  command.parseOptions = (argv) => {
    const { operands, unknown } = parse(argv)
    const separator = unknown.includes('--') ? unknown.indexOf('--') : unknown.length
    const own = unknown.slice(0, separator)
    const mistyped = own.filter((word) => LOOKS_LIKE_OPTION.test(word))
    return { operands: [...operands, ...own, ...unknown.slice(separator + 1)], unknown: mistyped }
  }
  return command
}

async function sayWithFiles(
  context: CommandContext,
  where: { in: string } | { replyTo: string },
  words: string[],
  options: PostOptions,
): Promise<void> {
  const { file: paths = [] } = options
  const text = await textOf(context, words, options)
  if (paths.length > MAX_FILES) throw usageError(`A message can carry at most ${MAX_FILES} files.`)
  if (!text.trim() && paths.length === 0) throw usageError('A message needs text or a file (--file PATH).')
  // All are read first, so that one wrong path uploads nothing.
  const files = await Promise.all(paths.map((path) => fileOption(context.cwd, path)))
  const posted = await asRun(await requireJoin(context), async (client) => {
    const uploads: Upload[] = []
    for (const { bytes, name } of files) uploads.push(await client.upload(bytes, name, undefined, { asRun: true }))
    const post = { ...where, text, attachments: uploads.length > 0 ? uploads : undefined }
    return postOnce((idempotencyKey) => client.ask('joined.say', { ...post, idempotencyKey }, vPosted)).catch(
      (error) => {
        // An older room knows no such key, and has posted nothing.
        if (!hasCode(error, 'invalid')) throw error
        return client.ask('joined.say', post, vPosted)
      },
    )
  })
  const verb = 'in' in where ? 'Posted' : 'Replied'
  const line = `${verb} in ${posted.place} as ${posted.label} (message ${posted.messageId}).`
  await context.print(posted, line + textNote(text))
}

async function textOf({ stdin }: CommandContext, words: string[], options: PostOptions): Promise<string> {
  if (options.stdin) return textOfInput(await stdin())
  // A loop such as `while read path` has the rest of its list there.
  const isWhole = words.length > 0 || options.file !== undefined || isatty(0)
  return isWhole ? words.join(' ') : textOfInput(await readTextInput())
}

async function download(context: CommandContext, askedId: string, dir?: string): Promise<void> {
  const join = await requireJoin(context)
  const message = await asRun(join, (client) => client.ask('joined.download', { messageId: askedId }, vMessageFiles))
  const folder = dir ? resolve(context.cwd, dir) : undefined
  const files = await saveMessageFiles(message, { roomUrl: join.session.url, folder, fetch: context.fetch })
  const { messageId } = message
  const lines =
    files.length > 0
      ? [`Saved ${plural(files.length, 'file')} of message ${messageId}:`, ...files.map(({ path }) => path)]
      : [`Message ${messageId} has no files.`]
  await context.print({ messageId, files }, lines.join('\n'))
}
