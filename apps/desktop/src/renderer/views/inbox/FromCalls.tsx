import { Button } from '../../components/Button'
import { ProposalRow } from '../../components/call/ProposalRow'
import { Icon } from '../../components/Icon'
import { useNav } from '../../lib/navigation/nav'
import type { InboxLists } from '../../lib/room/records'
import { keepItems } from './inboxLayout'

export type KeptProposal = InboxLists['proposals'][number] & { isGone?: true }

/** The tasks that calls proposed, a group for each call. */
export function FromCalls({ proposals }: { proposals: KeptProposal[] }) {
  const nav = useNav()
  const firsts = proposals.filter((proposal) => proposals.find(({ callId }) => callId === proposal.callId) === proposal)
  if (firsts.length === 0) return null
  return (
    <section aria-label="Proposed from calls">
      {firsts.map(({ callId, channelId, where }) => {
        const group = proposals.filter((proposal) => proposal.callId === callId)
        const count = group.filter(({ isGone }) => !isGone).length
        return (
          <div key={callId} className="inbox-section" inert={count === 0}>
            <header>
              <Icon name="volume" className="hush" />
              <h2 className="grow cut">
                {count === 1 ? 'A task' : `${count} tasks`}{' '}
                <span className="inbox-where">{`from the call in ${where}`}</span>
              </h2>
              <Button small variant="quiet" onClick={() => nav.go({ name: 'channel', channelId })}>
                Open
              </Button>
            </header>
            {group.map((proposal) => (
              <div key={proposal.proposalId} inert={proposal.isGone}>
                <ProposalRow
                  proposal={proposal}
                  asksForProject={!proposal.private && !proposal.channelProjectId}
                  onOpenTask={nav.openTask}
                />
              </div>
            ))}
          </div>
        )
      })}
    </section>
  )
}

export function keepProposals(before: KeptProposal[], now: KeptProposal[]): KeptProposal[] {
  return keepItems(before, now, ({ proposalId }) => proposalId)
}
