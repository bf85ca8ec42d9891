/*
 * Asks the user to confirm before a pairing is replaced. The answer goes to the caller through
 * `setReplace`, 'no' to keep the pairing and 'confirmed' to go ahead; nothing is stopped or
 * deleted here.
 */
import { Button } from '../../../components/Button'
import { Notice } from '../../../components/Notice'
import type { ReplaceChoice } from '../../setup/setupSpec'
import './pairing.css'

export const LINKED_ELSEWHERE = "This computer's link is for another team or room, or has ended."

interface ReplaceQuestionProps {
  name: string | undefined
  setReplace: (choice: ReplaceChoice) => void
}

/**
 * The default name covers `undefined` alone, so an empty string would leave a gap in the question.
 */
export function ReplaceQuestion({ name = 'this machine', setReplace }: ReplaceQuestionProps) {
  return (
    <Notice tone="waiting" role="alert" className="pairing-warning">
      Replace pairing for {name}? This stops running terminals, deletes saved profiles and threads on this computer, and
      assigns a new identity. Teammates can't reach it until linked again.
      <div>
        <Button onClick={() => setReplace('no')}>Keep pairing</Button>
        <Button variant="destroy" onClick={() => setReplace('confirmed')}>
          Replace pairing
        </Button>
      </div>
    </Notice>
  )
}
