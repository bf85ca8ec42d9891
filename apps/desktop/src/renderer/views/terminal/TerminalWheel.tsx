import { api } from '@varlo/backend/api'
import { WheelControls } from '../../components/control/WheelControls'
import type { LinkedMachine, SharedTerminal } from '../../lib/room/records'
import { useAct, useSession, useZozuQuery } from '../../lib/session'
import { wheelOf } from './terminalFacts'

export function TerminalWheel({ terminal, machine }: { terminal: SharedTerminal; machine: LinkedMachine | undefined }) {
  const { me, members } = useSession()
  const { terminalId, access } = terminal
  const take = useAct(api.terminals.takeWheel, { success: 'You have control' })
  const ask = useAct(api.terminals.requestWheel, { success: 'Asked for control' })
  const pass = useAct(api.terminals.passWheel, { success: 'Handed off' })
  const requests = useZozuQuery(api.terminals.wheelRequests, access === 'drive' ? { terminalId } : 'skip')
  return (
    <WheelControls
      wheel={wheelOf(terminal, machine)}
      me={me.memberId}
      members={members}
      requests={requests ?? []}
      onTake={() => take({ terminalId })}
      onAsk={() => ask({ terminalId })}
      onPass={(to) => pass({ terminalId, to })}
    />
  )
}
