import { api } from '@varlo/backend/api'
import { useEffect, useEffectEvent, useState, useSyncExternalStore } from 'react'
import { ListPlace } from '../../../components/chat/list/listPlace'
import { unsentBody } from '../../../components/composer/drafts'
import type { SearchSpec } from '../../../lib/navigation/routes'
import { useStoredFlag } from '../../../lib/preferences/storedFlag'
import { useNarrowWindow } from '../../../lib/react/narrowWindow'
import type { CallRecord, Message, MessageId } from '../../../lib/room/records'
import { useSession, useSoftZozuQuery, useZozuQuery } from '../../../lib/session'
import type { BrowserSize } from '../../browser/panelData'

type Asked =
  | { kind: 'search' | 'pins' }
  | { kind: 'replies'; parentId: MessageId; target: ThreadTarget }
  | { kind: 'transcript'; callId: CallId }
type CallId = CallRecord['callId']

/** The reply to open at, if any. A new record each time that the reader is led to the thread. */
type ThreadTarget = { replyId?: MessageId }

export interface OpenThread {
  parent: Message
  replies: Message[] | undefined
  place: ListPlace
  target: ThreadTarget
}

/** What stands beside the conversation: one panel at most. */
export interface Side {
  kind: Asked['kind'] | 'people' | undefined
  thread: OpenThread | undefined
  /** The search that led here, as the reader has narrowed it since. */
  search: SearchSpec | undefined
  /** The call whose transcript is open. */
  transcriptOf: CallId | undefined
  showTranscript(callId: CallId): void
  showThread(parentId: MessageId, replyId?: MessageId): void
  showSearch(spec: SearchSpec): void
  togglePins(): void
  togglePeople(): void
  close(): void
  /** While the shared browser is open it takes the place of every panel. */
  browser: BrowserSize | undefined
  showBrowser(size: BrowserSize | undefined): void
}

interface Led {
  focus: MessageId | undefined
  routeSearch: SearchSpec | undefined
  browserVisit: string | undefined
}

/** `led` is how the person was led here last. */
export function useSide(messages: Message[], led: Led): Side {
  const { focus, routeSearch, browserVisit } = led
  const [asked, setAsked] = useState<Asked | undefined>(routeSearch && { kind: 'search' })
  const [search, setSearch] = useState(routeSearch)
  const isNarrow = useNarrowWindow()
  const [isPeopleWanted, setPeopleWanted] = useStoredFlag('varlo.channel.people', true)
  const [isPeopleOver, setPeopleOver] = useState(false)
  useTurningBack(isPeopleOver, () => setPeopleOver(false))
  const peopleOpen = isNarrow ? isPeopleOver : isPeopleWanted
  const setPeopleOpen = isNarrow ? setPeopleOver : setPeopleWanted
  const [place] = useState(() => new ListPlace())

  const [browser, showBrowser] = useState<BrowserSize | undefined>(browserVisit ? 'side' : undefined)

  /** A browser at the side makes way for the panel; a full one stays. */
  function show(panel: Asked | undefined) {
    setAsked(panel)
    if (browser === 'side') showBrowser(undefined)
  }

  function showSearch(spec: SearchSpec) {
    setSearch(spec)
    show({ kind: 'search' })
  }

  const [route, setRoute] = useState(led)
  if (focus !== route.focus || routeSearch !== route.routeSearch || browserVisit !== route.browserVisit) {
    setRoute(led)
    if (routeSearch) showSearch(routeSearch)
    if (browserVisit && browserVisit !== route.browserVisit) showBrowser((size) => size ?? 'side')
  }

  const { parentId, target } = asked?.kind === 'replies' ? asked : {}
  const listed = parentId && messages.find(({ messageId }) => messageId === parentId)
  const fetched = useZozuQuery(api.messages.get, parentId && !listed ? { messageId: parentId } : 'skip')
  // Soft, since the room's `not_found` for a deleted thread must not read as a lost channel.
  const replies = useSoftZozuQuery(api.messages.replies, parentId ? { messageId: parentId } : 'skip', null)
  if (replies === null && (listed || fetched)) throw new Error("A thread's replies couldn't be loaded.")

  // While a parent that has left the list is fetched, the panel and what is typed in it stay.
  const [held, setHeld] = useState<Message>()
  const before = held?.messageId === parentId ? held : undefined
  const hasWords = useHasUnsentReply(parentId)
  if (fetched === null && !(before && hasWords)) setAsked(undefined)
  const parent = listed ?? fetched ?? (fetched === null ? asDeleted(before) : before)
  if (parent !== held) setHeld(parent)

  const panel = asked?.kind ?? (peopleOpen ? 'people' : undefined)
  const kind = browser ? undefined : panel
  return {
    kind,
    thread: parent && target && !browser ? { parent, replies: replies ?? undefined, place, target } : undefined,
    browser,
    showBrowser,
    search,
    showThread: (id, replyId) => show({ kind: 'replies', parentId: id, target: { replyId } }),
    showSearch,
    transcriptOf: asked?.kind === 'transcript' ? asked.callId : undefined,
    showTranscript: (callId) => show({ kind: 'transcript', callId }),
    togglePins: () => show(kind === 'pins' ? undefined : { kind: 'pins' }),
    togglePeople() {
      setPeopleOpen(kind !== 'people')
      show(undefined)
    },
    close() {
      if (browser) showBrowser(undefined)
      else if (asked) setAsked(undefined)
      else setPeopleOpen(false)
    },
  }
}

function useHasUnsentReply(parentId: MessageId | undefined): boolean {
  const { memberId } = useSession().me
  const unsent = parentId && unsentBody(memberId, parentId)
  return useSyncExternalStore(unsent?.subscribe ?? noChange, () => unsent !== undefined && unsent.read() !== '')
}

const noChange = () => () => {}

/** The same record again for one that is known to be deleted. */
function asDeleted(message: Message | undefined): Message | undefined {
  return message && (message.deletedAt ? message : { ...message, deletedAt: message.postedAt })
}

/** In a narrow window the people lie over the conversation, until the person turns back to it. */
function useTurningBack(isCovered: boolean, uncover: () => void): void {
  const look = useEffectEvent(({ target }: Event) => {
    if (target instanceof Element && target.closest('.channel-column')) uncover()
  })
  useEffect(() => {
    if (!isCovered) return
    // Whoever opened them by key goes on among them: the next Tab would lead back to the conversation.
    if (document.activeElement?.matches('button:focus-visible')) {
      document.querySelector<HTMLElement>('.channel-side button')?.focus()
    }
    const life = new AbortController()
    for (const event of ['pointerdown', 'focusin']) document.addEventListener(event, look, { signal: life.signal })
    return () => life.abort()
  }, [isCovered])
}
