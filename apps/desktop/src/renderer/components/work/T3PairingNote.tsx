import { T3_PAIR_COMMAND, type T3PairingStatus, t3PairingText } from '../../lib/states'
import { Cmd } from '../Cmd'
import { Notice } from '../Notice'

interface T3PairingNoteProps {
  status: T3PairingStatus | undefined
  machineName: string
  now: number
  onlyNeedsYou?: boolean
  withChip?: boolean
  /** One line instead of a box. */
  plain?: boolean
}

/** What is wrong with a machine's pairing with T3 Code, and how to mend it. Nothing for one that works. */
export function T3PairingNote({ status, machineName, now, onlyNeedsYou, withChip, plain }: T3PairingNoteProps) {
  const text = t3PairingText(status, now)
  if (!text || (onlyNeedsYou && !text.needsYou)) return null
  const { chip, why, before, pairAgain, after, needsYou } = text
  const words = (
    <p className={plain ? 'help' : undefined}>
      {withChip && <b>{chip}. </b>}
      {why}
      {before && ` ${before}`}
      {pairAgain && (
        <>
          {before ? ' Or on' : ' On'} <span className="digits">{machineName}</span>, run <Cmd>{T3_PAIR_COMMAND}</Cmd>.
        </>
      )}
      {after && ` ${after}`}
    </p>
  )
  return plain ? words : <Notice tone={needsYou ? 'waiting' : 'plain'}>{words}</Notice>
}
