/*
 * Measures how loud a microphone is and gives React a level from 0 to 1, about fifteen times a
 * second. openMeter turns the source into a function that reads the current level, and the hook
 * calls that on a timer. One abort signal per source ends the timer, the audio context and a
 * microphone that was opened for the meter.
 */
import { useEffect, useState } from 'react'
import { fakeMedia } from '../../app/desktop'
import { deviceConstraint, deviceError } from './deviceKinds'
import { openStream } from './openStream'

const READ_EVERY_MS = 66
const SAMPLES = 1024
const SILENT_DB = -60
const LOUD_DB = -10

/** The call's own track, or the id of a device to open for the meter alone. Without either the meter rests. */
export type MicSource = MediaStreamTrack | string | undefined

export function useMicLevel(source: MicSource): { level: number; error?: string } {
  const [level, setLevel] = useState(0)
  const [error, setError] = useState<string>()
  useEffect(() => {
    setLevel(0)
    setError(undefined)
    if (!source) return
    const life = new AbortController()
    const { signal } = life
    openMeter(source, signal).then(
      (read) => {
        // The source may have changed while the meter opened. A timer started now would never be
        // cleared, since the abort has already fired.
        if (signal.aborted) return
        const timer = setInterval(() => setLevel(read()), READ_EVERY_MS)
        signal.addEventListener('abort', () => clearInterval(timer))
      },
      (failure) => signal.aborted || setError(deviceError(failure, 'microphone')),
    )
    return () => life.abort()
  }, [source])
  return { level, error }
}

/** From 0 to 1, with speech around the middle. */
function levelOf(samples: Float32Array): number {
  const power = samples.reduce((sum, sample) => sum + sample * sample, 0) / Math.max(1, samples.length)
  // The floor turns pure silence into -120 dB instead of minus infinity. A root mean square of
  // 0.01 is -40 dB, which is 20 of the 50 dB in the range, so the level is 0.4.
  const decibels = 20 * Math.log10(Math.max(Math.sqrt(power), 0.000001))
  return Math.min(Math.max((decibels - SILENT_DB) / (LOUD_DB - SILENT_DB), 0), 1)
}

async function openMeter(source: NonNullable<MicSource>, signal: AbortSignal): Promise<() => number> {
  if (fakeMedia) return () => 0.25 + 0.35 * Math.abs(Math.sin(Date.now() / 400))
  const stream =
    typeof source === 'string' ? await openStream(openMicrophone(source), signal) : new MediaStream([source])
  const context = new AudioContext()
  signal.addEventListener('abort', () => context.close().catch(() => {}))
  const analyser = new AnalyserNode(context, { fftSize: SAMPLES })
  // The analyser isn't connected to the context's destination, so the person doesn't hear
  // themselves.
  context.createMediaStreamSource(stream).connect(analyser)
  const samples = new Float32Array(SAMPLES)
  return () => {
    analyser.getFloatTimeDomainData(samples)
    return levelOf(samples)
  }
}

function openMicrophone(id: string): Promise<MediaStream> {
  const audio = { ...deviceConstraint('audioinput', id), echoCancellation: true, noiseSuppression: true }
  return navigator.mediaDevices.getUserMedia({ audio })
}
