import { useNav } from '../../lib/navigation/nav'
import type { PairId } from '../../lib/room/records'
import { PairConversation } from './PairConversation'
import { PairStart } from './PairStart'
import { PairsLanding } from './PairsLanding'

// The views of Pairs as a team's shell shows them.

export function PairsScreen() {
  const nav = useNav()
  return <PairsLanding onOpen={(pairId) => nav.go({ name: 'pair', pairId })} />
}

export function PairScreen({ pairId, code }: { pairId: PairId; code?: boolean }) {
  const nav = useNav()
  return <PairConversation pairId={pairId} showCode={code} onLeft={() => nav.go({ name: 'pairs' })} />
}

export function PairStartScreen({ anchor, onClose }: { anchor: HTMLElement; onClose: () => void }) {
  const nav = useNav()
  return (
    <PairStart
      anchor={anchor}
      onClose={onClose}
      onOpened={(pairId, { code }) => {
        onClose()
        nav.go({ name: 'pair', pairId, code })
      }}
    />
  )
}
