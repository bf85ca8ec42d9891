import { api } from '@varlo/backend/api'
import type { Access } from '@varlo/protocol'
import { Cmd } from '../../../components/Cmd'
import { useNav } from '../../../lib/navigation/nav'
import type { Machine } from '../../../lib/room/records'
import { useAct, useZozuQuery } from '../../../lib/session'
import { counted } from '../../../lib/words/format'
import { GoingRow } from '../pieces/GoingRow'
import { Setting } from '../pieces/Setting'
import { ShareRow, useShareLevel } from './ShareRow'

/** Only for whoever may change the machine: what runs in its unshared tabs is private to them. */
export function MachineVudTabs({ machine }: { machine: Machine }) {
  const { machineId } = machine
  const nav = useNav()
  const { running, tabs, otherTabs = 0 } = useZozuQuery(api.vud.found, { machineId }) ?? {}
  const terminals = useZozuQuery(api.terminals.list, { machineId })
  const shareTab = useAct(api.vud.share, { success: 'Vud tab shared' })
  const level = useShareLevel(machine)

  async function share(tabRef: string, access: Access) {
    const shared = await shareTab({ machineId, tabRef, access })
    if (shared) nav.openTerminal(shared.terminalId)
  }

  return (
    <Setting
      label="Vud tabs"
      help={otherTabs > 0 && `${counted(otherTabs, 'other tab')} opened outside Varlo Roda can't be shared.`}
    >
      {running === false && <p className="help">Vud isn't running on this machine.</p>}
      {running && tabs?.length === 0 && (
        <p className="help">
          No shareable tabs. Run <Cmd>varlo-bridge vud-open -- claude</Cmd> or start a run in Vud.
        </p>
      )}
      {tabs?.map(({ tabRef, terminalId, session, title, command, kind }) => {
        const place = `In ${session || 'Vud'}`
        const { driver, access, loweredFrom } = terminals?.find((terminal) => terminal.terminalId === terminalId) ?? {}
        return terminalId ? (
          <GoingRow
            key={tabRef}
            title={title}
            facts={[place, kind === 'run' && 'a run from the room', driver && `controlled by ${driver.name}`]}
            access={access}
            loweredFrom={loweredFrom}
            onOpen={() => nav.openTerminal(terminalId)}
          />
        ) : (
          <ShareRow
            key={tabRef}
            title={title}
            machine={machine}
            level={level}
            tip="Share this tab with the room"
            onShare={(chosen) => share(tabRef, chosen)}
          >
            {place}
            {command !== title && (
              <>
                , <span className="mono">{command}</span>
              </>
            )}
          </ShareRow>
        )
      })}
    </Setting>
  )
}
