import { Button } from '../../components/Button'
import { Field } from '../../components/Field'
import { Input } from '../../components/Input'
import { Notice } from '../../components/Notice'
import { useBridgeCli } from '../../lib/app/bridgeCli'
import { BridgeCliRow } from '../settings/commandLine/BridgeCliRow'
import { LINKED_ELSEWHERE, ReplaceQuestion } from '../settings/pairing/ReplaceQuestion'
import { Line, StepHead } from './StepHead'
import type { Linking } from './useLinking'

export function PairStep({ linking }: { linking: Linking }) {
  const cli = useBridgeCli()
  const { error, view } = linking
  return (
    <>
      <StepHead title="Can I link this computer?">
        Then your team's agents can run terminals here, within limits you set. You can stop sharing any time in
        Settings, Machines.
      </StepHead>
      <PairState {...linking} />
      {error && (
        <Notice tone="failed" role="alert">
          Couldn't link this computer: {error.charAt(0).toLowerCase() + withoutPeriod(error.slice(1))}. Try again, or
          link it later in Settings, Machines.
        </Notice>
      )}
      {view !== 'unavailable' && <BridgeCliRow cli={cli} />}
    </>
  )
}

function PairState({ view, linked, current, name, setName, setReplace, refresh }: Linking) {
  switch (view) {
    case 'unavailable':
      return <Notice>You can link it later in Settings, Machines.</Notice>
    case 'checking':
      return <p className="help">Checking link status…</p>
    case 'form':
      return (
        <Field label="Machine name" help="Shown in the Roster and on terminals.">
          <Input value={name} onChange={(event) => setName(event.target.value)} />
        </Field>
      )
    case 'linked':
      return (
        <div className="setup-linked">
          <ul className="setup-lines grow" aria-live="polite">
            {!linked && current?.machine === null ? (
              <Line icon="offline">{LINKED_ELSEWHERE}</Line>
            ) : (
              <Line icon="check">
                {linked
                  ? `${linked} is linked and running.`
                  : `Linked as ${current?.machine?.name ?? 'a machine'}. Bridge is running.`}
              </Line>
            )}
          </ul>
          {!linked && <Button onClick={() => setReplace('asked')}>Replace pairing…</Button>}
        </div>
      )
    case 'unknown':
      return (
        <Notice tone="waiting" role="alert" className="pairing-warning">
          Couldn't check link status ({current?.status === 'unknown' && withoutPeriod(current.error)}). Retry before
          linking again to avoid replacing an existing pairing.
          <div>
            <Button onClick={refresh}>Retry</Button>
          </div>
        </Notice>
      )
    case 'confirm-replace':
      return <ReplaceQuestion name={current?.machine?.name} setReplace={setReplace} />
  }
}

function withoutPeriod(sentence: string): string {
  return sentence.replace(/\.$/, '')
}
