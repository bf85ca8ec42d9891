import type { MessageFormat } from '../lib/chat'
import { HtmlFrame } from './chat/HtmlFrame'
import { Markdown, type MarkdownProps } from './chat/markdown/Markdown'

export type { MentionNames } from './chat/markdown/markMentions'
export { HtmlFrame, Markdown }

interface MessageBodyProps extends Omit<MarkdownProps, 'source'> {
  format: MessageFormat
  body: string
  /** Names a page's frame. */
  title?: string
}

/** What a member or an agent wrote. A page never enters the app's own: it runs in a frame. */
export function MessageBody({ format, body, title = 'Message', ...marks }: MessageBodyProps) {
  return format === 'html' ? <HtmlFrame html={body} title={title} /> : <Markdown source={body} {...marks} />
}
