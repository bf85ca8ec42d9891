import { api } from '@varlo/backend/api'
import { useCallback, useEffect, useMemo, useRef, useState } from 'react'
import { desktop } from '../../lib/app/desktop'
import { useOwnBridge } from '../../lib/app/ownBridge'
import { defaultMachineName, type PairSource, usePairing } from '../../lib/app/pairing'
import { localStore } from '../../lib/preferences/storage'
import { log } from '../../lib/reports/log'
import type { Team } from '../../lib/room/records'
import { errorMessage, useAct, useSession, useSoftZozuQuery, useToast } from '../../lib/session'

// The team that last listed this computer. An unlinking may happen anywhere, also while the window is closed, so
// the window notes the link instead: finding the computer unpaired later means that someone unlinked it.
const LINKED_TEAM_KEY = 'varlo.linkedTeam'
const BRIDGE_FAILED = "This computer's bridge stopped, and its terminals ended. It's starting again."

/** This computer's link. One that has none is linked to the open team by itself, at most once in a shell's life. */
export function useDesktopPair(teams: Team[]): PairSource {
  const { teamId, me } = useSession()
  const { show } = useToast()
  const available = useCanPair()
  const createCode = useAct(api.machines.createPairingCode)
  const makeCode = useCallback(async (name: string) => (await createCode({ name }))?.code, [createCode])
  const { pairing, pair, refresh } = usePairing({
    read: desktop.bridgePairing,
    makeCode,
    link: desktop.pairThisComputer,
  })

  const machineId = pairing?.status === 'paired' ? pairing.machineId : undefined
  const machines = useSoftZozuQuery(api.machines.linked, machineId ? {} : 'skip')
  const machine = machines && (machines.find((listed) => listed.machineId === machineId) ?? null)
  const isListed = Boolean(machine)
  useEffect(() => {
    if (isListed) localStore.write(LINKED_TEAM_KEY, teamId)
  }, [isListed, teamId])

  useEffect(() => desktop.onBridgeFailure?.((reason) => show(`${BRIDGE_FAILED} ${reason}`.trim())), [show])

  const hasTried = useRef(false)
  const [isLinking, setLinking] = useState(false)
  useEffect(() => {
    if (!available || pairing?.status !== 'unpaired' || hasTried.current || wasUnlinked(teams)) return
    hasTried.current = true
    setLinking(true)
    const name = defaultMachineName(me.name, desktop.platform === 'darwin')
    pair(name, { replace: false })
      .then(() => show('This computer is linked.', true))
      .catch((error: unknown) =>
        log.warn('pairing', 'linking this computer by itself failed', { error: errorMessage(error) }),
      )
      .finally(() => setLinking(false))
  }, [available, pairing, teams, me.name, pair, show])

  return useMemo(() => {
    const current = pairing && !isLinking ? { ...pairing, machine } : undefined
    return { available, current, pair, refresh }
  }, [available, pairing, isLinking, machine, pair, refresh])
}

/** Only an app that carries its own bridge answers with that bridge's path. */
function useCanPair(): boolean {
  const command = useOwnBridge()
  return Boolean(command && command !== 'varlo-bridge' && desktop.pairThisComputer)
}

/** A link that ended with the person's place in that team was nobody's choice, and doesn't count. */
function wasUnlinked(teams: Team[]): boolean {
  const linkedTeam = localStore.read(LINKED_TEAM_KEY)
  return teams.some((team) => team.teamId === linkedTeam)
}
