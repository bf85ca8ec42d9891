import { useEffect, useId, useState } from 'react'
import type { ScreenSource } from '../../../../shared/desktopInterface'
import { Button } from '../../../components/Button'
import { Checkbox } from '../../../components/Checkbox'
import { Dialog } from '../../../components/Dialog'
import { Icon } from '../../../components/Icon'
import { desktop } from '../../../lib/app/desktop'
import { useCallQualityLimit } from '../../../lib/call/callContext'
import { effectiveShare, rememberedShare, rememberShare, type ShareQuality } from '../../../lib/call/media/quality'
import { errorMessage } from '../../../lib/room/errorMessage'
import { ShareQualityChoice } from './ShareQualityChoice'
import { windowsNote } from './shareWords'
import './share.css'

const GROUPS = [
  { kind: 'screen', title: 'Screens', icon: 'screen', noPreview: 'Screen preview unavailable' },
  { kind: 'window', title: 'Windows', icon: 'file', noPreview: 'Window preview unavailable' },
] as const

interface ScreenPickerProps {
  onClose: () => void
  onShare: (source: ScreenSource, withSound: boolean, quality: ShareQuality) => void
}

export function ScreenPicker({ onClose, onShare }: ScreenPickerProps) {
  const { sources, failure } = useScreenSources()
  const limit = useCallQualityLimit()
  const [picked, setPicked] = useState(rememberedShare)
  const [selected, setSelected] = useState<ScreenSource>()
  const [withSound, setWithSound] = useState(true)
  const radioName = useId()
  const quality = effectiveShare(picked, limit)

  function share(source: ScreenSource | undefined) {
    if (!source) return
    rememberShare(quality)
    onShare(source, withSound, quality)
  }

  const footer = (
    <>
      <Checkbox checked={withSound} onChange={setWithSound} className="share-sound">
        Share audio
      </Checkbox>
      <Button variant="quiet" onClick={onClose}>
        Cancel
      </Button>
      <Button variant="primary" disabled={!selected} onClick={() => share(selected)}>
        Share
      </Button>
    </>
  )
  return (
    <Dialog wide title="Share screen" onClose={onClose} footer={footer}>
      <ShareQualityChoice
        value={quality}
        onChange={setPicked}
        limit={limit}
        windowsNote={desktop.platform === 'win32' ? windowsNote(sources ?? [], selected) : undefined}
      />
      {failure && <p className="bad" role="alert">{`Couldn't list screens: ${failure}`}</p>}
      {!sources && !failure && <p className="hush">Loading screens and windows…</p>}
      {sources?.length === 0 && (
        <p className="soft">
          No screens available. On macOS, allow Varlo Roda in System Settings, Privacy & Security, Screen & System Audio
          Recording.
        </p>
      )}
      {GROUPS.filter(({ kind }) => sources?.some((source) => source.kind === kind)).map(
        ({ kind, title, icon, noPreview }) => (
          <fieldset key={kind} className="share-sources">
            <legend className="label">{title}</legend>
            {sources
              ?.filter((source) => source.kind === kind)
              .map((source) => (
                <label key={source.id} className="share-source" title={source.name} onDoubleClick={() => share(source)}>
                  <input
                    type="radio"
                    name={radioName}
                    aria-label={source.name}
                    checked={source === selected}
                    onChange={() => setSelected(source)}
                  />
                  <span className="share-thumbnail">
                    {source.thumbnail ? (
                      <img src={source.thumbnail} alt="" draggable={false} />
                    ) : (
                      <>
                        <Icon name={icon} size={20} />
                        {noPreview}
                      </>
                    )}
                  </span>
                  <span className="cut">{source.name}</span>
                </label>
              ))}
          </fieldset>
        ),
      )}
    </Dialog>
  )
}

function useScreenSources() {
  const [listing, setListing] = useState<{ sources?: ScreenSource[]; failure?: string }>({})
  useEffect(() => {
    Promise.resolve(desktop.screenSources?.() ?? []).then(
      (sources) => setListing({ sources }),
      (error) => setListing({ failure: errorMessage(error) }),
    )
  }, [])
  return listing
}
