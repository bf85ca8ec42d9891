import { RIGHT_TO_LEFT } from '@varlo/protocol/hiddenCharacters'

/** `id` is the window's key for the banner, by which it takes the banner away again. */
export type NotifyRequest = NeedsRequest | MessageRequest | PairRequest | WheelRequest

export interface NeedsRequest {
  kind: 'needs'
  id: string
  who: string
  task: string
  text: string
  canAllow: boolean
  runId?: string
  promptId?: string
  taskId?: string
  terminalId?: string
  /** In place of a run: the conversation of a shared browser. */
  channelId?: string
}

export const MESSAGE_REASONS = ['direct', 'mention', 'reply', 'everyone', 'all'] as const

export interface MessageRequest {
  kind: 'message'
  id: string
  who: string
  where: string
  text: string
  direct: boolean
  reason: (typeof MESSAGE_REASONS)[number]
  channelId: string
  messageId: string
}

export interface PairRequest {
  kind: 'pair'
  id: string
  who: string
  text: string
  pairId: string
}

export interface WheelRequest {
  kind: 'wheel'
  id: string
  terminal: string
  machine?: string
  terminalId: string
}

export type NotifyChoice = 'open' | 'allow'

export interface NotifyAnswer {
  choice: NotifyChoice
  request: NotifyRequest
  session: string
}

export interface BannerWords {
  title: string
  subtitle?: string
  body: string
  buttons: { text: string; choice: NotifyChoice }[]
}

const MAX = 120
const OPEN = { text: 'Open', choice: 'open' } as const
const ALLOW = { text: 'Allow', choice: 'allow' } as const
const AFTER_SENDER = {
  mention: ' mentioned you',
  reply: ' replied to you',
  everyone: ' to @everyone',
  direct: '',
  all: '',
}

export function notifySpec(request: NotifyRequest, platform: string): BannerWords {
  switch (request.kind) {
    case 'message': {
      const place = request.direct ? 'Direct message' : clip(request.where, 50)
      return {
        title: clip(request.who, 40) + AFTER_SENDER[request.reason],
        ...withPlace(place, messageText(request), platform),
        buttons: [OPEN],
      }
    }
    case 'pair':
      return { title: clip(request.who, 40), ...withPlace('Pair', messageText(request), platform), buttons: [OPEN] }
    case 'wheel': {
      const place = request.machine ? ` on ${clip(request.machine, 40)}` : ''
      const body = `You're in control of ${clip(request.terminal, 60)}${place}.`
      return { title: 'You have control', body, buttons: [OPEN] }
    }
    case 'needs':
      return {
        title: `${clip(request.who, 40)} needs you`,
        ...withPlace(clip(request.task, 70), clip(request.text), platform),
        buttons: request.canAllow && isShownAsItIs(request.text) ? [ALLOW, OPEN] : [OPEN],
      }
  }
}

/**
 * Nobody may allow a command that they read in part, or otherwise than it runs: cut, with its lines drawn together, with
 * codes for what it hides, turned around by words that read from right to left, or without what Linux takes for markup.
 */
function isShownAsItIs(text: string): boolean {
  return clip(text) === text && !/\\u|<[a-z/!][^>]*>|&[a-z\d#]+;/i.test(text) && !RIGHT_TO_LEFT.test(text)
}

/** Inside the app the Inbox and its sound already tell the person; a message may be for another conversation. */
export function shouldShow(request: NotifyRequest, windowHasFocus: boolean): boolean {
  return !windowHasFocus || request.kind === 'message' || request.kind === 'pair'
}

export function clip(text: string, limit = MAX): string {
  const oneLine = text.replace(/\s+/g, ' ').trim()
  return oneLine.length > limit ? `${oneLine.slice(0, limit - 1)}…` : oneLine
}

function messageText({ text }: MessageRequest | PairRequest): string {
  return clip(text) || 'Sent an attachment'
}

function withPlace(place: string, text: string, platform: string): Pick<BannerWords, 'subtitle' | 'body'> {
  return platform === 'darwin' ? { subtitle: place, body: text } : { body: `${place}\n${text}` }
}
