import { Button } from '../../components/Button'
import { ProposalRow } from '../../components/call/ProposalRow'
import { Icon } from '../../components/Icon'
import { useNav } from '../../lib/navigation/nav'
import type { InboxLists } from '../../lib/room/records'

/** The tasks that calls proposed, a group for each call. */
export function FromCalls({ proposals }: Pick<InboxLists, 'proposals'>) {
  const nav = useNav()
  const firsts = proposals.filter((proposal) => proposals.find(({ callId }) => callId === proposal.callId) === proposal)
  if (firsts.length === 0) return null
  return (
    <section aria-label="Proposed from calls">
      {firsts.map(({ callId, channelId, where }) => {
        const group = proposals.filter((proposal) => proposal.callId === callId)
        return (
          <div key={callId} className="inbox-section">
            <header>
              <Icon name="volume" className="hush" />
              <h2 className="grow cut">
                {group.length === 1 ? 'A task' : `${group.length} tasks`}{' '}
                <span className="inbox-where">{`from the call in ${where}`}</span>
              </h2>
              <Button small variant="quiet" onClick={() => nav.go({ name: 'channel', channelId })}>
                Open
              </Button>
            </header>
            {group.map((proposal) => (
              <ProposalRow
                key={proposal.proposalId}
                proposal={proposal}
                asksForProject={!proposal.private && !proposal.channelProjectId}
                onOpenTask={nav.openTask}
              />
            ))}
          </div>
        )
      })}
    </section>
  )
}
