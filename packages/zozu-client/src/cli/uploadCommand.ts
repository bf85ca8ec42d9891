import type { Command } from 'commander'
import type { CommandContext } from './context'
import { fileOption, TEAM_ID_HELP } from './options'

export function addUploadCommand(program: Command, context: CommandContext): void {
  program
    .command('upload <file>')
    .description(
      'Upload a file to attach to a message. Prints { uploadId, storageId, name }: ' +
        "pass it in messages.post --attachments '[...]'",
    )
    .option('--name <name>', "the name to show (default: the file's own name)")
    .option('--type <content type>', 'the content type (default: from the extension)')
    .option('--team-id <teamId>', TEAM_ID_HELP)
    .action(async (path: string, { name, type, teamId }: { name?: string; type?: string; teamId?: string }) => {
      const file = await fileOption(context.cwd, path, name)
      const client = await context.makeClient()
      await context.print(await client.upload(file.bytes, file.name, type, { teamId: teamId || undefined }))
    })
}
