import { api } from '@varlo/backend/api'
import { useEffect, useMemo, useRef, useState, useSyncExternalStore } from 'react'
import { VellMascot } from '../../characters/VellMascot'
import { TitleRow } from '../../components/TitleRow'
import { NewTaskDialog } from '../../components/work/NewTaskDialog'
import { useInboxOptions } from '../../lib/navigation/inboxOptions'
import { useNav, usePlace } from '../../lib/navigation/nav'
import { useSteadyHandler } from '../../lib/react/useSteady'
import { track } from '../../lib/reports/analytics'
import { useZozuQuery } from '../../lib/session'
import { firstWords } from '../../lib/work/inboxSend'
import { pendingActions } from '../../lib/work/pendingActions'
import { InboxBox } from './box/InboxBox'
import { NO_DRAFT, unsentOf } from './box/inboxDraft'
import { useInboxSend } from './box/useInboxSend'
import { FromCalls, type KeptProposal, keepProposals } from './FromCalls'
import { GetStarted } from './GetStarted'
import { HeldInPlace } from './HeldInPlace'
import { InboxFilter } from './InboxFilter'
import { type InboxView, keepPlaces, placeRows } from './inboxLayout'
import { Sections } from './Sections'
import { stoppedWithApp } from './summaryWords'
import { useKeptPlaces, usePointerAtWork } from './useKeptPlaces'
import { useRowActions } from './useRowActions'
import { useViewer } from './useViewer'
import { VellSays } from './VellSays'
import { VellConversation } from './vell/VellConversation'
import './inbox.css'

export function Inbox() {
  const [view, setView] = useState<InboxView>('mine')
  const nav = useNav()
  const { projectFilter } = useInboxOptions()
  const inbox = useZozuQuery(api.inbox.get, view === 'team' ? { view } : {})
  const projects = useZozuQuery(api.projects.list, {})
  const machines = useZozuQuery(api.machines.linked, {})
  const vell = useZozuQuery(api.members.vell, {}) ?? null
  const held = useSyncExternalStore(pendingActions.subscribe, pendingActions.ids)
  const viewer = useViewer(machines)
  const actions = useRowActions(inbox)
  const scroller = useFocusFromSidebar()
  const box = useRef<HTMLTextAreaElement>(null)
  const placed = useMemo(
    () => placeRows(inbox, viewer, { view, projectFilter, held }),
    [inbox, viewer, view, projectFilter, held],
  )

  const projectId = projectFilter === 'all' ? undefined : projectFilter
  const unsent = unsentOf(viewer.me)
  const [isCreating, setCreating] = useState(false)
  const sending = useInboxSend({ projectId, projects, machines, draft: unsent.draft })
  const makeTask = useSteadyHandler((text: string) => sending.composeOnce(() => sending.startThread({ message: text })))

  const proposals = useMemo(
    () =>
      inbox?.proposals.filter(
        ({ channelProjectId }) => projectFilter === 'all' || channelProjectId === projectFilter,
      ) ?? [],
    [inbox, projectFilter],
  )
  const counts = {
    needs: placed.needsYou.length + proposals.length,
    done: placed.done.length,
    working: placed.working.length,
    stopped: view === 'mine' ? stoppedWithApp(placed.done) : 0,
  }
  const zero = inbox !== undefined && counts.needs === 0 && counts.done === 0
  const fresh = zero && counts.working === 0 && projects?.length === 0

  const { isAtWork, pointer } = usePointerAtWork()
  const holding = { isHeld: isAtWork && !zero, subject: `${view} ${projectFilter}` }
  const shown = useKeptPlaces(placed, keepPlaces, holding)
  const shownProposals = useKeptPlaces<KeptProposal[]>(proposals, keepProposals, holding)

  function changeView(next: InboxView) {
    setView(next)
    track('inbox_view_changed', { view: next })
  }

  return (
    <>
      <TitleRow title="Inbox" lead={<VellMascot size={20} state={counts.needs > 0 ? 'waiting' : 'idle'} />}>
        <InboxFilter view={view} onView={changeView} projects={projects ?? []} list={scroller} />
      </TitleRow>
      <div ref={scroller} tabIndex={-1} className="inbox" data-zero={zero || undefined} {...pointer}>
        <HeldInPlace scroller={scroller} isHeld={holding.isHeld}>
          {inbox && <VellSays {...counts} view={view} zero={zero} fresh={fresh} />}
          {fresh && <GetStarted hasMachine={Boolean(machines?.length)} onNewTask={() => setCreating(true)} />}
          <FromCalls proposals={shownProposals} />
          <Sections
            box={box}
            placed={shown}
            isHeld={holding.isHeld}
            projects={projects}
            view={view}
            viewer={viewer}
            actions={actions}
          />
        </HeldInPlace>
      </div>
      {inbox && vell && <VellConversation vell={vell} onMakeTask={makeTask} />}
      <InboxBox input={box} unsent={unsent} vell={vell} sending={sending} onNewTask={() => setCreating(true)} />
      {isCreating && (
        <NewTaskDialog
          chooseProject
          {...firstWords(unsent.draft.read().text)}
          projectId={projectId}
          onClose={() => setCreating(false)}
          onCreated={(taskId) => {
            setCreating(false)
            unsent.draft.write(NO_DRAFT)
            nav.openTask(taskId)
          }}
        />
      )}
    </>
  )
}

/** A button keeps its keys to itself, so after a press on the sidebar's ways to the Inbox none would reach the rows. */
function useFocusFromSidebar() {
  const scroller = useRef<HTMLDivElement>(null)
  const { view } = usePlace()
  const { groupByProject } = useInboxOptions()
  useEffect(() => {
    if (document.activeElement?.matches('[aria-current="page"], [data-leads-to-inbox]')) scroller.current?.focus()
  }, [view, groupByProject])
  return scroller
}
