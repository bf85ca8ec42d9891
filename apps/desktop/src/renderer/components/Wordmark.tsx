/*
 * Draws the mascot and the name as one labelled image, the mascot scaled to the text: size 22
 * gives 57.
 */
import { VellMascot } from '../characters/VellMascot'
import './Wordmark.css'

const NAME = 'varlo room'

export function Wordmark({ size = 22, lively }: { size?: number; lively?: boolean }) {
  return (
    <span className="wordmark" role="img" aria-label={NAME} style={{ fontSize: size }}>
      <VellMascot size={Math.round(size * 2.6)} lively={lively} />
      {NAME}
    </span>
  )
}
