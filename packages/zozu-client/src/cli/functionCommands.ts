import { textOfInput } from '@varlo/protocol/answerForm'
import { jsonLine } from '@varlo/protocol/json'
import { messageOf } from '@varlo/protocol/messageOf'
import { type Command, InvalidArgumentError } from 'commander'
import { inputProperties, type PropertySchema, requiredProperties, type ZozuFunction } from '../client/catalogue'
import { callOnce } from '../client/postOnce'
import type { Args, ZozuClient } from '../client/zozuClient'
import { usageError } from '../errors'
import { BUILTIN_COMMANDS } from './builtinCommands'
import type { CommandContext } from './context'
import { coerceProperty, coerceValue, parseArgsJson, parsePairs } from './functionArguments'
import {
  argumentsHint,
  flagHelp,
  functionDescription,
  functionSummary,
  kebab,
  type Lacks,
  renderFunctions,
} from './functionTexts'
import { harmless } from './harmless'
import { SUBCOMMAND_TERMS } from './helpLayout'

const RESERVED_FLAGS = new Set(['json', 'help', 'args', 'stdin'])
const INBOX_NOTE =
  '\nvarlo inbox, with no function: the new messages for a session that joined the room with varlo join.'

export function addCatalogueCommands(program: Command, context: CommandContext): void {
  program
    .command('functions')
    .description('List the Roda API functions: name, kind, scope and description')
    .action(async () => {
      const { functions } = await (await context.makeClient()).functions()
      await context.out(context.json() ? jsonLine(functions) : renderFunctions(functions))
    })

  program
    .command('call <fn> [pairs...]')
    .description("Call any Roda API function: varlo call tasks.create title='Fix login'")
    .option('--args <json>', 'arguments as a JSON object; key=value pairs override it')
    .action(async (name: string, pairs: string[], options: { args?: string }) => {
      const args = parseArgsJson(options.args)
      const client = await context.makeClient()
      const fn = await findFunction(client, name)
      const properties = fn ? inputProperties(fn) : new Map()
      await callAndPrint(context, client, { name, properties }, { ...args, ...parsePairs(pairs, properties) })
    })
}

/**
 * One command for each function of the catalogue, so that a new room function needs no change here. Of every module but
 * the chosen one only the group is made: the hundreds of others would take longer than the call.
 */
export function addFunctionCommands(
  program: Command,
  context: CommandContext,
  { functions, chosen, lacks }: { functions: ZozuFunction[]; chosen?: string; lacks: Lacks },
) {
  const leavesOfGroups = new Map<Command, string[]>()
  for (const fn of functions) {
    const modules = fn.name.split('.')
    const leaf = modules.pop()
    if (!leaf || !modules[0] || BUILTIN_COMMANDS.has(modules[0]) || fn.realm === 'run') continue
    const group = groupFor(program, modules)
    const leaves = [...(leavesOfGroups.get(group) ?? []), leaf]
    leavesOfGroups.set(group, leaves)
    group.description(`Roda API: ${leaves.join(', ')}`)
    if (modules[0] !== chosen) continue
    if (modules.join('.') === 'inbox' && leaves.length === 1) group.addHelpText('after', INBOX_NOTE)
    const command = group.command(leaf).summary(functionSummary(fn, lacks)).description(functionDescription(fn, lacks))
    SUBCOMMAND_TERMS.set(command, `${leaf} ${argumentsHint(fn)}`.trim())
    makeCallable(command, context, fn)
  }
}

async function findFunction(client: ZozuClient, name: string): Promise<ZozuFunction | undefined> {
  const catalogue = await client.functions().catch(() => undefined)
  return catalogue?.functions.find((fn) => fn.name === name)
}

function groupFor(program: Command, modules: string[]): Command {
  return modules.reduce(
    (parent, name, depth) =>
      parent.commands.find((command) => command.name() === name) ??
      parent.command(name).description(`Roda API: ${modules.slice(0, depth + 1).join('.')}`),
    program,
  )
}

function makeCallable(command: Command, context: CommandContext, fn: ZozuFunction): void {
  command
    .argument('[pairs...]', 'arguments as key=value pairs, as with `varlo call`; flags override them')
    .option('--args <json>', 'arguments as a JSON object; key=value pairs and flags override it')
    .option(
      '--stdin <argument>',
      "read this argument's value from standard input, such as a message body: --stdin body <<'END_OF_MESSAGE'",
    )
  const flagged = addPropertyFlags(command, fn)
  command.action(async (pairs: string[], options: { args?: string; stdin?: string }) => {
    const args = {
      ...parseArgsJson(options.args),
      ...parsePairs(pairs, inputProperties(fn)),
      ...(options.stdin === undefined ? {} : await readFromStdin(context, fn, options.stdin)),
      ...flagged,
    }
    const missing = requiredProperties(fn).filter((name) => args[name] === undefined)
    if (missing.length > 0) {
      const spellings = missing.map((name) => `--${kebab(name)} (or ${name}=...)`).join(', ')
      throw usageError(`Missing required: ${spellings}. Run with --help for every flag.`)
    }
    await callAndPrint(context, await context.makeClient(), { name: fn.name, properties: inputProperties(fn) }, args)
  })
}

async function callAndPrint(
  { print, err }: CommandContext,
  client: ZozuClient,
  fn: { name: string; properties: Map<string, PropertySchema> },
  args: Args,
): Promise<void> {
  const { result, note } = await callOnce(client, fn, args)
  await print(result)
  if (note) await err(harmless(`${note}\n`))
}

/** The answer fills as the flags are parsed. The parser's own values won't do: it reads `--no-color` as a negation. */
function addPropertyFlags(command: Command, fn: ZozuFunction): Args {
  const given: Args = {}
  for (const [name, schema] of inputProperties(fn)) {
    const flag = kebab(name)
    if (RESERVED_FLAGS.has(flag)) continue
    const help = flagHelp(schema, requiredProperties(fn).includes(name))
    if (schema.type === 'boolean') {
      command.option(`--${flag}`, help).on(`option:${flag}`, () => Object.assign(given, { [name]: true }))
      command
        .option(`--no-${flag}`, `Set ${name} to false`)
        .on(`option:no-${flag}`, () => Object.assign(given, { [name]: false }))
    } else {
      command.option(`--${flag} <value>`, help, (raw) => {
        try {
          given[name] = coerceValue(schema, raw)
        } catch (error) {
          throw new InvalidArgumentError(messageOf(error))
        }
      })
    }
  }
  return given
}

async function readFromStdin(context: CommandContext, fn: ZozuFunction, name: string): Promise<Args> {
  const properties = inputProperties(fn)
  if (!properties.has(name)) {
    const names = [...properties.keys()].filter((property) => property !== 'teamId')
    throw usageError(`--stdin names an argument ${fn.name} takes, such as ${names.join(', ')}.`)
  }
  return { [name]: coerceProperty(name, properties.get(name), textOfInput(await context.stdin())) }
}
