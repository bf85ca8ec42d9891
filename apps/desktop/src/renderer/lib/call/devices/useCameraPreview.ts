/*
 * Opens a camera for as long as a component wants its picture, and hands back the stream, an error
 * text or the fact that it is still starting. Each run of the effect has its own AbortController,
 * which ties the stream's life to that run through openStream.
 */
import { useEffect, useState } from 'react'
import { fakeMedia } from '../../app/desktop'
import { log } from '../../reports/log'
import { drawnCamera } from '../media/syntheticMedia'
import { deviceConstraint, deviceError, errorName } from './deviceKinds'
import { openStream } from './openStream'

interface PreviewOptions {
  /** While it isn't known yet, the preview counts as starting. */
  deviceId: string | undefined
  width: number
  height: number
  enabled: boolean
}

/** A camera's picture for this window alone: nothing of it is published. */
export function useCameraPreview({ deviceId, width, height, enabled }: PreviewOptions) {
  // Undefined stands for no result yet, which counts as starting while the preview is enabled.
  const [outcome, setOutcome] = useState<{ stream?: MediaStream; error?: string }>()
  useEffect(() => {
    if (!enabled || !deviceId) return
    const life = new AbortController()
    openStream(openCamera(deviceId, width, height), life.signal).then(
      (stream) => {
        setOutcome({ stream })
        log.info('devices', 'camera preview started', { width, height })
      },
      (error) => {
        // A camera that opens too late also ends up here, already stopped by openStream. Its error
        // belongs to a preview that is gone and mustn't overwrite the next one's outcome.
        if (life.signal.aborted) return
        setOutcome({ error: deviceError(error, 'camera') })
        log.warn('devices', 'camera preview failed', { type: errorName(error) })
      },
    )
    return () => {
      life.abort()
      setOutcome(undefined)
    }
  }, [deviceId, width, height, enabled])
  return { ...outcome, starting: enabled && !outcome }
}

async function openCamera(id: string, width: number, height: number): Promise<MediaStream> {
  if (fakeMedia) return drawnCamera(width, height)
  // Size and rate are wishes, so a camera that can't meet them still opens. The device id is
  // exact, so a missing camera fails instead of being swapped for another.
  const size = { width: { ideal: width }, height: { ideal: height }, frameRate: { ideal: 30 } }
  return navigator.mediaDevices.getUserMedia({ video: { ...deviceConstraint('videoinput', id), ...size } })
}
