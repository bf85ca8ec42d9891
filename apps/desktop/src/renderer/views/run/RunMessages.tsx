/*
 * Shows the messages side of a live run: how it hears the room, who may write to it, what it was
 * sent, and a button that opens a direct chat with it. The driver gets a control for who may
 * write, while others read the same setting as text. The inbox query decides between the messages
 * themselves and a line about those that the viewer can't read.
 */
import { api } from '@varlo/backend/api'
import { teamRunWarning } from '@varlo/backend/lib/mentionables'
import { Button } from '../../components/Button'
import { Field } from '../../components/Field'
import { Icon } from '../../components/Icon'
import { PickOne, PickOneItem } from '../../components/PickOne'
import { useNav } from '../../lib/navigation/nav'
import type { RunCardClock } from '../../lib/react/useNow'
import type { LiveRun } from '../../lib/room/records'
import { useAct, useSession, useZozuQuery } from '../../lib/session'
import { hearingLine, unreadableText } from './messageWords'
import { SentMessages } from './SentMessages'

const WHO_CAN = 'Who can message this run'

/** How a live run hears the room, who may write to it, and how each message fared. */
export function RunMessages({ run, clock }: { run: LiveRun; clock: RunCardClock }) {
  const inbox = useZozuQuery(api.runs.inbox, { runId: run.runId })
  const hearing = hearingLine(run.hearing, run.machine?.name)
  // The accountable person, where there is one, goes before the driver in the texts shown to
  // others.
  const person = (run.accountable ?? run.driver).name
  return (
    <section className="run-drawer-messages" aria-label="Messages to this run">
      <header>
        <h2>Messages</h2>
        <p className="run-drawer-line">
          <Icon name={hearing.icon} />
          {hearing.text}
        </p>
      </header>
      <WhoCanMessage run={run} person={person} />
      {inbox?.messages && <SentMessages messages={inbox.messages} clock={clock} />}
      {inbox && !inbox.messages && <p className="hush">{unreadableText(inbox.waiting, person)}</p>}
      {run.hearsYou && <MessageIt run={run} />}
    </section>
  )
}

function WhoCanMessage({ run: { runId, driver, hears }, person }: { run: LiveRun; person: string }) {
  const { me } = useSession()
  const setHears = useAct(api.runs.setHears)
  const isOpen = hears === 'anyone'

  // Compares with the driver and not with person, who may be someone else when the run has an
  // accountable member.
  if (driver.memberId !== me.memberId) {
    return (
      <div className="field">
        <span className="label">{WHO_CAN}</span>
        <p>{isOpen ? 'Anyone in the team.' : `Only ${person} and their agents.`}</p>
      </div>
    )
  }
  const help = isOpen
    ? 'Anyone who can see this run.'
    : "Only you and your agents. Other messages still post but aren't delivered."
  // The picked value comes from the run, so the choice shown follows the room and isn't kept here.
  return (
    <Field label={WHO_CAN} help={help}>
      <PickOne value={hears} onPick={(picked) => setHears({ runId, hears: picked })}>
        <PickOneItem value="anyone">Anyone</PickOneItem>
        <PickOneItem value="driver">Only me</PickOneItem>
      </PickOne>
    </Field>
  )
}

function MessageIt({ run }: { run: LiveRun }) {
  const nav = useNav()
  const openDirect = useAct(api.channels.openDirect)

  async function open() {
    // The chat is opened with the run alone; no member ids are passed.
    const chat = await openDirect({ memberIds: [], runIds: [run.runId] })
    // No chat comes back when the call fails, and then the drawer stays where it is.
    if (chat) nav.go({ name: 'channel', channelId: chat.channelId })
  }

  return (
    <footer>
      {run.visibleToTeam && (
        <p className="run-drawer-line small">
          <Icon name="eye" />
          {teamRunWarning(run.label)}
        </p>
      )}
      <Button icon="comment" pendingText="Opening direct chat" onClick={open}>
        Message this run
      </Button>
    </footer>
  )
}
