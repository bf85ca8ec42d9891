import { firstName } from '@varlo/backend/lib/machineRules'
import { createContext, use, useCallback, useEffect, useRef, useState } from 'react'
import type { Desktop, PairingStatus } from '../../../shared/desktopInterface'
import { errorMessage } from '../room/errorMessage'
import type { Machine } from '../room/records'

interface PairingSteps {
  read: Desktop['bridgePairing']
  makeCode(machineName: string): Promise<string | undefined>
  link: Desktop['pairThisComputer']
}

export interface Pairing {
  /** Nothing while it is being read. */
  pairing: PairingStatus | undefined
  refresh(): void
  /** A failure's message is the sentence to show. */
  pair(machineName: string, options: { replace: boolean }): Promise<void>
}

/** The shell's view of this computer's link, which setup and the pairing dialog share with it. */
export interface PairSource extends Omit<Pairing, 'pairing'> {
  /** Whether this window can link this computer at all. */
  available: boolean
  /** Nothing while it is being read, or being linked by itself. */
  current: (PairingStatus & { machine?: TeamsMachine | null }) | undefined
}

/** What the open team lists for this computer's link: null when it doesn't, nothing until that is known. */
export type TeamsMachine = Pick<Machine, 'name' | 'online'>

export const PairContext = createContext<PairSource | undefined>(undefined)

export function usePairSource(): PairSource {
  const source = use(PairContext)
  if (!source) throw new Error('usePairSource outside the shell')
  return source
}

export function defaultMachineName(memberName: string, isMac: boolean): string {
  return `${firstName(memberName)}'s ${isMac ? 'Mac' : 'computer'}`
}

/** This computer's pairing, and the one way in which the window changes it. */
export function usePairing({ read, makeCode, link }: PairingSteps): Pairing {
  const [pairing, setPairing] = useState<PairingStatus>()
  const generation = useRef(0)

  const refresh = useCallback(() => {
    const own = ++generation.current
    setPairing(undefined)
    void readPairing(read).then((status) => own === generation.current && setPairing(status))
  }, [read])
  useEffect(refresh, [refresh])

  const pair = useCallback<Pairing['pair']>(
    async (machineName, options) => {
      try {
        if (!link) throw new Error('Pairing from the app needs the installed app')
        const code = await makeCode(machineName)
        if (!code) throw new Error("Couldn't make a pairing code.")
        await link(code, options)
      } finally {
        refresh()
      }
    },
    [link, makeCode, refresh],
  )

  return { pairing, refresh, pair }
}

async function readPairing(read: PairingSteps['read']): Promise<PairingStatus> {
  if (!read) return { status: 'unpaired' }
  try {
    return (await read()) ?? { status: 'unknown', error: "The app didn't answer" }
  } catch (error) {
    return { status: 'unknown', error: errorMessage(error) }
  }
}
