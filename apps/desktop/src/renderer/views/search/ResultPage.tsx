import { memo } from 'react'
import { Tag } from '../../components/Chip'
import { useMemberNames } from '../../components/chat/useMemberNames'
import { HarnessMark, MemberFace } from '../../components/Faces'
import { Icon } from '../../components/Icon'
import { sameDay, searchExcerpt } from '../../lib/chat'
import { useToday } from '../../lib/react/useToday'
import type { MessageId, SearchResult } from '../../lib/room/records'
import { useSession } from '../../lib/session'
import { counted, formatTime } from '../../lib/words/format'

interface ResultPageProps {
  results: SearchResult[]
  query: string
  onOpen: (result: SearchResult) => void
  compact?: boolean
  current?: MessageId
}

export const ResultPage = memo(function ResultPage({ results, query, onOpen, compact, current }: ResultPageProps) {
  const { members } = useSession()
  const size = compact ? 20 : 24
  return results.map((result) => (
    <button
      key={result.messageId}
      type="button"
      className="search-result"
      aria-current={result.messageId === current || undefined}
      onClick={() => onOpen(result)}
    >
      <span aria-hidden>
        {result.asRun ? (
          <HarnessMark harness="run" size={size} title={result.asRun.label} />
        ) : (
          <MemberFace member={result.author} members={members} size={size} />
        )}
      </span>
      <span className="grow">
        <ResultHead result={result} />
        <Excerpt result={result} query={query} />
      </span>
    </button>
  ))
})

function ResultHead({ result }: { result: SearchResult }) {
  const { author, asRun, replyTo, postedAt, attachments } = result
  useToday()
  return (
    <span className="search-result-head">
      <b>{asRun?.label ?? author.name}</b>
      <span>{placeOf(result)}</span>
      {replyTo && <Tag boxed>In a thread</Tag>}
      <time dateTime={new Date(postedAt).toISOString()}>
        {sameDay(postedAt, Date.now()) && 'Today, '}
        {formatTime(postedAt)}
      </time>
      {attachments.length > 0 && (
        <span className="search-result-files" title={counted(attachments.length, 'attachment')}>
          <Icon name="paperclip" />
          {attachments.length}
        </span>
      )}
    </span>
  )
}

function Excerpt({ result: { body, format }, query }: { result: SearchResult; query: string }) {
  const { nameOf, me } = useMemberNames(body)
  return (
    <span className="search-excerpt">
      {searchExcerpt(body, query, nameOf, me, { isHtml: format === 'html' }).map(({ text, hit, mention }, index) => {
        const Piece = hit ? 'mark' : 'span'
        return (
          <Piece key={index} data-mention={mention}>
            {text}
          </Piece>
        )
      })}
    </span>
  )
}

function placeOf({ channel: { kind, name } }: SearchResult): string {
  if (kind === 'direct') return 'Direct message'
  return kind === 'private' ? name : `#${name}`
}
