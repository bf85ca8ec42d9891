import { useSavedDevice } from '../../lib/call/devices/savedDevices'
import { useTestSound } from '../../lib/call/devices/testSound'
import { Button } from '../Button'

export function SpeakerTest({ compact }: { compact?: boolean }) {
  const { playing, play } = useTestSound(useSavedDevice('audiooutput'))
  // Pending, not disabled: a disabled button would drop the focus.
  return (
    <Button icon="volume" small={compact} pending={playing} onClick={play}>
      {playing ? 'Playing' : 'Play test sound'}
    </Button>
  )
}
