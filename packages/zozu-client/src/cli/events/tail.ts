/*
 * Prints the events of the selected streams through `handleEvents`. The handler returns true only
 * once the print has resolved, so a failed write rejects and isn't reported as handled.
 */
import { formatEventLine } from '../../events/eventLine'
import { type StreamChoices, selectStreams, stateFileOption } from '../../events/selection'
import type { CommandContext } from '../context'
import { handleEvents } from './handling'

export async function tail(context: CommandContext, options: StreamChoices): Promise<void> {
  const selected = selectStreams(options)
  await handleEvents(context, await context.makeClient(), selected, {
    stateFile: stateFileOption(options.stateFile),
    async handle(event) {
      await context.print(event, formatEventLine(event))
      return true
    },
  })
}
