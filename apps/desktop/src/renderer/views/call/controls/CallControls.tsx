import { type MouseEvent, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { onFirstClick } from '../../../components/doubleClick'
import { IconButton } from '../../../components/IconButton'
import { useCall } from '../../../lib/call/callContext'
import { pressedByMouse } from '../../../lib/navigation/keepWriting'
import { ScreenPicker } from '../share/ScreenPicker'
import type { CallPanel } from './CallSettings'

export function MuteToggle() {
  const { status, muted, toggleMute } = useCall()
  return (
    <IconButton
      icon={muted ? 'mic-off' : 'mic'}
      label={muted ? 'Unmute' : 'Mute'}
      data-held={muted || undefined}
      data-muted={muted || undefined}
      disabled={status !== 'connected'}
      onClick={() => void toggleMute()}
    />
  )
}

/** Off at once, but on only from the preview. */
export function CameraToggle({ panel }: { panel: CallPanel }) {
  const { status, camera, toggleCamera } = useCall()

  function turnOff() {
    panel.close()
    toggleCamera()
  }

  return (
    <IconButton
      {...(camera ? { onClick: turnOff } : panel.buttonFor('camera'))}
      icon={camera ? 'camera' : 'camera-off'}
      label={camera ? 'Turn camera off' : 'Turn camera on'}
      data-held={camera || undefined}
      data-sending={camera || undefined}
      disabled={status !== 'connected'}
    />
  )
}

export function ShareToggle() {
  const { status, screen, shareScreen, stopScreen } = useCall()
  const [isPicking, setPicking] = useState(false)
  const button = useRef<HTMLButtonElement>(null)
  return (
    <>
      <IconButton
        ref={button}
        icon="screen"
        label={screen ? 'Stop sharing' : 'Share screen'}
        data-held={screen || undefined}
        data-sending={screen || undefined}
        disabled={status !== 'connected'}
        onClick={onFirstClick(() => (screen ? void stopScreen() : setPicking(true)))}
      />
      {isPicking && (
        <ScreenPicker
          onClose={() => setPicking(false)}
          onShare={(...wish) => {
            flushSync(() => setPicking(false))
            // The picker has given it the focus back: the next space would stop the share.
            if (pressedByMouse()) button.current?.blur()
            void shareScreen(...wish)
          }}
        />
      )}
    </>
  )
}

/** Also cancels a join. `onLeave` finds the focus a new place, unless whoever writes has kept it. */
export function LeaveButton({ onLeave }: { onLeave: () => void }) {
  const { leave } = useCall()

  function leaveNow({ currentTarget: button }: MouseEvent) {
    if (document.activeElement === button) onLeave()
    void leave()
  }

  return <IconButton icon="leave" label="Leave the call" className="call-leave" onClick={leaveNow} />
}
