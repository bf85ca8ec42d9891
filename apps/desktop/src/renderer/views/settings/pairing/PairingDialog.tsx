import { api } from '@varlo/backend/api'
import { useEffect, useState } from 'react'
import { Button } from '../../../components/Button'
import { Checkbox } from '../../../components/Checkbox'
import { Dialog } from '../../../components/Dialog'
import { Tabs } from '../../../components/Tabs'
import { useBridgeCli } from '../../../lib/app/bridgeCli'
import { desktop } from '../../../lib/app/desktop'
import { defaultMachineName, type PairSource, usePairSource } from '../../../lib/app/pairing'
import { useIsShown } from '../../../lib/react/isShown'
import { useOneAtATime } from '../../../lib/react/oneAtATime'
import { track } from '../../../lib/reports/analytics'
import { useAct, useSession, useToast } from '../../../lib/session'
import { timeLeft } from '../../../lib/words/format'
import { pairView, type ReplaceChoice } from '../../setup/setupSpec'
import { BridgeCliRow } from '../commandLine/BridgeCliRow'
import { AnotherMachine } from './AnotherMachine'
import { MachineNameField } from './MachineNameField'
import { LINKED_ELSEWHERE, ReplaceQuestion } from './ReplaceQuestion'
import './pairing.css'

type Way = 'this' | 'other'

const WAYS: { value: Way; label: string }[] = [
  { value: 'this', label: 'This computer' },
  { value: 'other', label: 'Another machine' },
]

export function PairingDialog({ onClose }: { onClose: () => void }) {
  const { me, isAdmin } = useSession()
  const { show } = useToast()
  const isShown = useIsShown()
  const { available, current, pair, refresh } = usePairSource()
  const cli = useBridgeCli()
  const createCode = useAct(api.machines.createPairingCode)
  const [alone, isBusy] = useOneAtATime()
  const [chosenWay, setWay] = useState<Way>('this')
  const [typedName, setName] = useState<string>()
  const [isTeams, setTeams] = useState(false)
  const [replace, setReplace] = useState<ReplaceChoice>('no')
  const [made, setMade] = useState<{ code: string; expiresAt: number }>()
  useEffect(refresh, [refresh])

  const way = available ? chosenWay : 'other'
  const name = typedName ?? (way === 'this' ? defaultMachineName(me.name, desktop.platform === 'darwin') : '')
  const view = way === 'this' ? pairView({ available, current, linkedNow: false, replace }) : undefined
  const isReady = name.trim() !== '' && (way === 'other' || view === 'form')
  // A link to where a room was before isn't at work either.
  const isAtWork = current?.machine === undefined || current.machine?.online
  const isDone = made !== undefined || view === 'linked'

  function chooseWay(next: Way) {
    setWay(next)
    if (name.trim() === '') setName(undefined)
  }

  async function linkThisComputer() {
    try {
      await pair(name.trim(), { replace: replace === 'confirmed' })
      show('This computer is linked. Its bridge is running.', true)
      if (isShown.current) onClose()
    } catch (error) {
      show((error instanceof Error && error.message) || 'Linking failed')
    }
  }

  async function getCode() {
    const answer = await createCode({ name, ...(isTeams && { belongsToTeam: true }) })
    if (answer) track('pairing_code_created', { belongs_to: isTeams ? 'team' : 'person' })
    setMade(answer)
  }

  function submit() {
    if (isDone) onClose()
    else if (isReady) void alone(way === 'this' ? linkThisComputer : getCode)
  }

  const action = way === 'other' ? 'Get a pairing code' : isBusy ? 'Linking' : 'Link this computer'
  const footer = (
    <>
      {!isDone && (
        <Button variant="quiet" onClick={onClose}>
          Cancel
        </Button>
      )}
      <Button
        variant="primary"
        type="submit"
        disabled={!isDone && !isReady && !isBusy}
        pending={isBusy}
        pendingText="Linking"
      >
        {isDone ? 'Done' : action}
      </Button>
    </>
  )
  const nameField = <MachineNameField placeholder="maya-mbp" value={name} onChange={setName} readOnly={isBusy} />
  return (
    <Dialog title="Link a machine" wide={Boolean(made)} onClose={onClose} onSubmit={submit} footer={footer}>
      {!made && available && <Tabs aria-label="Which machine" value={way} options={WAYS} onChange={chooseWay} />}
      {!made && way === 'this' && (
        <>
          {view === 'form' && nameField}
          {view === 'confirm-replace' ? (
            <ReplaceQuestion name={current?.machine?.name} setReplace={setReplace} />
          ) : (
            <p className="soft">{view === 'form' ? RUNS_BY_ITSELF : linkStatus(current)}</p>
          )}
          {view === 'linked' && !isAtWork && (
            <div>
              <Button onClick={() => setReplace('asked')}>Replace pairing…</Button>
            </div>
          )}
          <BridgeCliRow cli={cli} />
        </>
      )}
      {!made && way === 'other' && (
        <>
          {nameField}
          {isAdmin ? (
            <Checkbox checked={isTeams} onChange={setTeams}>
              Team machine (managed by admins)
            </Checkbox>
          ) : (
            <p className="help">Linked as a personal machine. Only admins can link team machines.</p>
          )}
          <p className="help">You'll get a code and the commands to run on that machine.</p>
        </>
      )}
      {made && (
        <>
          <p role="status">
            Pairing code <b className="digits">{made.code}</b>. {validity(made.expiresAt)}
          </p>
          <AnotherMachine code={made.code} />
        </>
      )}
    </Dialog>
  )
}

const RUNS_BY_ITSELF = 'Runs the bridge automatically while Varlo Roda is open.'

function linkStatus(current: PairSource['current']): string {
  switch (current?.status) {
    case undefined:
      return 'Checking link status…'
    case 'paired':
      if (current.machine === null) return LINKED_ELSEWHERE
      return `Already linked as ${current.machine?.name ?? 'a machine in this room'}. The bridge runs while Varlo Roda is open.`
    case 'unknown':
      return `Couldn't check whether this computer is already linked (${current.error}). Check again from Settings, Setup.`
    case 'unpaired':
      return RUNS_BY_ITSELF
  }
}

function validity(expiresAt: number): string {
  if (expiresAt <= Date.now()) return 'It has expired: close this and get a new one.'
  return `Valid for ${timeLeft(expiresAt).replace(/ left$/, '')}. It works once.`
}
