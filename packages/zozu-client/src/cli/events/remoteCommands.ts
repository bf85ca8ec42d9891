import type { Command } from 'commander'
import type { CommandContext } from '../context'
import { collectOptionValue } from '../options'

export function addEventsCommands(program: Command, context: CommandContext): void {
  const events = program
    .command('events')
    .description(
      'Discover, list, poll, and subscribe to remote SEP-3415 (io.modelcontextprotocol/events) MCP servers over ' +
        'Streamable HTTP and Standard Webhooks',
    )
  const subcommand = (usage: string, description: string) =>
    events
      .command(usage)
      .description(description)
      .option('--url <mcpUrl>', 'remote MCP endpoint URL (defaults to VARLO_MCP_URL or <VARLO_URL>/mcp)')
      .option('--token <token>', 'Bearer token for the remote MCP endpoint (defaults to VARLO_MCP_TOKEN)')
  const requests = () => import('./remoteRequests')

  subcommand(
    'discover',
    'Run SEP-3415 server/discover against a remote /mcp endpoint and report event capabilities',
  ).action(async (options) => (await requests()).discover(context, options))

  subcommand('list', 'Run SEP-3415 events/list against a remote /mcp endpoint (supports --cursor and --all pagination)')
    .option('--cursor <cursor>', 'continuation cursor from an earlier events/list page')
    .option('--all', 'follow nextCursor until all event catalog pages are retrieved')
    .action(async (options) => (await requests()).list(context, options))

  subcommand(
    'poll <eventName>',
    'Run SEP-3415 events/poll against a remote /mcp endpoint (or drain all pages with --all)',
  )
    .option('--args <json>', 'event arguments as a JSON object')
    .option(
      '--cursor <cursor>',
      'resume cursor from a previous poll (overrides saved cursor when combined with --state-file)',
    )
    .option(
      '--state-file <path>',
      'JSON file for persisting cursor and deduplication state across polls (and sharing with events subscribe)',
    )
    .option('--max-age <duration>', 'replay lookback window when starting without a cursor (e.g. 5m, 1h)')
    .option('--max-events <n>', 'maximum events per poll page')
    .option('--all', 'drain paginated pages while hasMore is true')
    .option('--max-pages <n>', 'with --all, cap the number of poll pages fetched (default 50)')
    .action(async (name, options) => (await requests()).poll(context, name, options))

  subcommand(
    'subscribe <eventNames...>',
    'Start a local SEP-3415 Standard Webhooks receiver (sharing one HTTP server across 1..N event names), subscribe ' +
      'to a remote /mcp endpoint with live HMAC challenge, auto-renew/rotate secrets, auto-recover gaps via ' +
      'events/poll, and cleanly unsubscribe on exit',
  )
    .option('--args <json>', 'event arguments as a JSON object (single event)')
    .option(
      '--arg <eventName=json>',
      `per-event JSON arguments object (repeatable, e.g. --arg zozu.message.addressed='{"channelId":"c1"}')`,
      collectOptionValue,
    )
    .option(
      '--cursor <cursor>',
      'initial cursor to resume from (for multiple events, repeatable <eventName>=<cursor>)',
      collectOptionValue,
    )
    .option(
      '--state-file <path>',
      'JSON file for persisting cursor, seen eventIds, and Standard Webhooks replay protection across restarts (single event)',
    )
    .option('--ttl <duration>', 'requested subscription TTL (e.g. 1h, 30m)')
    .option('--max-age <duration>', 'replay lookback window (e.g. 5m)')
    .option('--host <host>', 'local HTTP bind host (default 127.0.0.1)')
    .option('--port <port>', 'local HTTP bind port (default 0 for ephemeral)')
    .option(
      '--path <path>',
      'custom webhook callback path (or path prefix when subscribing to multiple events; must start with /)',
    )
    .option('--public-url <baseUrl>', 'externally reachable base URL (for tunnels or reverse proxies)')
    .option('--well-known', 'serve GET /.well-known/mcp-webhook-receiver.json')
    .option('--no-poll-on-gap', 'do not automatically run events/poll on signed gap envelopes')
    .option('--no-rotate-secret', 'keep the same Standard Webhooks signing secret across renewals')
    .option(
      '--exec <command>',
      'shell command to run sequentially per event (full JSON on stdin; VARLO_EVENT_JSON env set for payloads <= 32 KiB)',
    )
    .option('--fail-on-exec-error', 'return HTTP 503 to trigger remote retry when --exec exits non-zero')
    .option('--once', 'exit cleanly after handling one event')
    .option('--max-events <n>', 'exit cleanly after handling this many events')
    .action(async (names, options) => (await import('./subscribe')).subscribe(context, names, options))

  subcommand(
    'unsubscribe <eventName>',
    'Run SEP-3415 events/unsubscribe against a remote /mcp endpoint to remove a webhook subscription',
  )
    .requiredOption('--callback-url <url>', 'exact webhook callback URL registered with events/subscribe')
    .option('--args <json>', 'event arguments JSON object matching the subscription')
    .action(async (name, options) => (await requests()).unsubscribe(context, name, options))
}

export function addWebhookReceiverCommand(program: Command, context: CommandContext): void {
  program
    .command('webhook-receiver')
    .description(
      'Run a verified SEP-3415 Standard Webhooks HTTP receiver for Varlo Roda remote /mcp subscriptions (with replay ' +
        'protection, rotation, /.well-known discovery, and optional --exec wake).',
    )
    .option('--host <host>', 'bind host (default 127.0.0.1)')
    .option('--port <port>', 'bind port (default 0 for ephemeral)')
    .option('--path <path>', 'webhook path (default random /hooks/<token>)')
    .option('--secret <whsec>', 'primary whsec_ signing secret (or VARLO_WEBHOOK_SECRET; auto-generated if omitted)')
    .option('--secret-file <path>', 'read primary whsec_ signing secret from a file')
    .option('--old-secret <whsec...>', 'additional prior whsec_ signing secret(s) accepted during key rotation')
    .option('--state-file <path>', 'persist replay-guard deduplication state atomically across restarts')
    .option('--well-known', 'serve GET /.well-known/mcp-webhook-receiver.json')
    .option(
      '--exec <command>',
      'shell command to wake sequentially on each verified event (non-zero exit returns HTTP 503 for retry)',
    )
    .option('--once', 'exit cleanly after handling one verified event')
    .option('--max-events <n>', 'exit cleanly after handling this many verified events')
    .action(async (options) => (await import('./webhookReceiver')).runWebhookReceiverCli(context, options))
}
