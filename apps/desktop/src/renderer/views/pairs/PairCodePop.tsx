import { api } from '@varlo/backend/api'
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { Button } from '../../components/Button'
import { backToField } from '../../components/backToField'
import { Cmd } from '../../components/Cmd'
import { CopyButton } from '../../components/Copy'
import { classes } from '../../components/classes'
import { Popover } from '../../components/Popover'
import { codeTimeLeft } from '../../lib/pairs/pairCodes'
import { useNow } from '../../lib/react/useNow'
import { NO_CAPTURE } from '../../lib/reports/analytics'
import type { PairId } from '../../lib/room/records'
import { useAccountAct } from '../../lib/session'

interface MadeCode {
  code: string
  expiresAt: number
}

/** Each opening makes one code, and closing forgets it: the room keeps only its hash. */
export function PairCodePop({
  pairId,
  isFirst,
  open,
  onOpenChange,
}: {
  pairId: PairId
  /** It came with the new Pair, whose box the person goes on in. */
  isFirst: boolean
  open: boolean
  onOpenChange: (open: boolean) => void
}) {
  return (
    <Popover
      label="Pair code"
      className={classes('pair-popover pair-stack', NO_CAPTURE)}
      align="end"
      offset={6}
      open={open}
      onOpenChange={onOpenChange}
      finalFocus={isFirst ? toPairBox : undefined}
      trigger={
        <Button variant="quiet" icon="link">
          Make a code
        </Button>
      }
    >
      <h2>Pair code</h2>
      {open && <FreshCode pairId={pairId} />}
    </Popover>
  )
}

function toPairBox() {
  const box = document.querySelector<HTMLElement>('.pair-composer textarea')
  return box ? backToField(box)() : true
}

function FreshCode({ pairId }: { pairId: PairId }) {
  const makeCode = useAccountAct(api.pairs.code)
  const [made, setMade] = useState<MadeCode | 'failed'>()
  const hasAsked = useRef(false)

  async function renew() {
    setMade(undefined)
    setMade((await makeCode({ pairId })) ?? 'failed')
  }

  const makeFirst = useEffectEvent(renew)
  useEffect(() => {
    // React may run an effect twice, and each call would leave a code that works.
    if (!hasAsked.current) void makeFirst()
    hasAsked.current = true
  }, [])

  if (made === 'failed') return <NoCode onRenew={renew}>Couldn't create code. Try again.</NoCode>
  if (made) return <CountingCode {...made} onRenew={renew} />
  return (
    <p className="hush" role="status">
      Creating code…
    </p>
  )
}

function CountingCode({ code, expiresAt, onRenew }: MadeCode & { onRenew: () => unknown }) {
  const left = codeTimeLeft(expiresAt, useNow(1000))
  if (!left) return <NoCode onRenew={onRenew}>Code expired.</NoCode>
  return (
    <>
      <div className="pair-code">
        <code role="img" aria-label={`Pair code ${code.replaceAll('-', ' ')}`}>
          {code}
        </code>
        <CopyButton text={code} />
      </div>
      <p className="help">
        Works once and expires in <span className="digits">{left}</span>. You won't see it again.
      </p>
      <p className="help">
        Give it to the person who should join. They run <Cmd>{`varlo pair ${code}`}</Cmd> in their session, or use Join
        with a code in the app.
      </p>
    </>
  )
}

function NoCode({ onRenew, children }: { onRenew: () => unknown; children: string }) {
  return (
    <>
      <p className="soft" role="status">
        {children}
      </p>
      <Button variant="primary" data-focus-heir onClick={onRenew}>
        New code
      </Button>
    </>
  )
}
