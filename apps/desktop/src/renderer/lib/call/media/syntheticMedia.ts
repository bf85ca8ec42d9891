// What stands in for the devices in scripted runs of the app.

const FPS = 12
const TONE_FLIP_MS = 1600
const SANS = "'Atkinson Hyperlegible Next', sans-serif"
const SMALL_FONT = `400 18px ${SANS}`

const FAKE_SCREEN_LINES = [
  '$ npm test -- packages/tides',
  '',
  ' RUN  v4.1.12 packages/tides',
  '',
  ' ✓ src/tables.test.ts (11 tests) 14ms',
  ' ✓ src/currents.test.ts (9 tests) 8ms',
  ' ✓ src/moon.test.ts (7 tests) 5ms',
  '',
  ' Test Files  3 passed (3)',
  '      Tests  27 passed (27)',
  '',
  '$ godot --headless --export-release Linux tide-hopper',
]

type Draw = (surface: CanvasRenderingContext2D, width: number, height: number, seconds: number) => void

let tone: MediaStreamTrack | undefined

/** One tone serves the window. Each microphone gets a copy, which it may mute and stop. */
export function fakeAudio(): MediaStreamTrack {
  tone ??= startTone()
  return tone.clone()
}

export function fakeCamera(initials: string): MediaStreamTrack {
  return fakeCanvas(640, 400, (surface, width, height, seconds) => {
    const y = height / 2 + 4 * Math.sin(1.6 * seconds)
    drawDisc(surface, y, 92)
    write(surface, initials, width / 2, y, {
      fillStyle: '#ebecee',
      font: `700 72px ${SANS}`,
      textAlign: 'center',
      textBaseline: 'middle',
    })
    write(surface, 'Synthetic camera', width - 20, 20, { fillStyle: '#8f939b', textAlign: 'right' })
  })
}

export function fakeScreen(): MediaStreamTrack {
  return fakeCanvas(1280, 720, (surface, width, height, seconds) => {
    surface.fillStyle = '#0b0c0d'
    surface.fillRect(0, 0, width, height)
    for (const [index, line] of FAKE_SCREEN_LINES.slice(0, 4 + Math.floor(seconds)).entries()) {
      const fillStyle = line.includes('✓') ? '#5fc38f' : line.startsWith('$') ? '#ebecee' : '#a7abb2'
      write(surface, line, 36, 36 + 34 * index, { fillStyle, font: "400 22px 'Atkinson Hyperlegible Mono', monospace" })
    }
    write(surface, 'Synthetic screen', width - 24, height - 40, { fillStyle: '#5d6168', textAlign: 'right' })
  })
}

/** For a preview, in the shape of that size. */
export function drawnCamera(width: number, height: number): MediaStream {
  const track = fakeCanvas(640, Math.round((640 * height) / width), (surface, _width, drawnHeight) => {
    drawDisc(surface, drawnHeight / 2, drawnHeight / 4)
    write(surface, 'Synthetic camera', 20, 34, { fillStyle: '#8f939b', textBaseline: 'alphabetic' })
  })
  return new MediaStream([track])
}

export function initialsOf(name: string): string {
  const words = (name.match(/\S+/g) ?? []).slice(0, 2)
  return words.map(([first]) => first?.toUpperCase()).join('')
}

function startTone(): MediaStreamTrack {
  const context = new AudioContext()
  const oscillator = new OscillatorNode(context, { frequency: 180 })
  const gain = new GainNode(context, { gain: 0 })
  const output = context.createMediaStreamDestination()
  oscillator.connect(gain).connect(output)
  oscillator.start()
  let isOn = false
  setInterval(() => {
    isOn = !isOn
    gain.gain.setTargetAtTime(isOn ? 0.4 : 0, context.currentTime, 0.05)
  }, TONE_FLIP_MS)
  return onlyTrack(output.stream)
}

function fakeCanvas(width: number, height: number, draw: Draw): MediaStreamTrack {
  const canvas = Object.assign(document.createElement('canvas'), { width, height })
  const surface = canvas.getContext('2d')
  const track = onlyTrack(canvas.captureStream(FPS))
  const startedAt = performance.now()
  const timer = setInterval(drawNow, 1000 / FPS)
  function drawNow() {
    if (!surface || track.readyState === 'ended') clearInterval(timer)
    else draw(surface, width, height, (performance.now() - startedAt) / 1000)
  }
  drawNow()
  return track
}

function drawDisc(surface: CanvasRenderingContext2D, y: number, radius: number): void {
  const { width, height } = surface.canvas
  surface.fillStyle = '#273140'
  surface.fillRect(0, 0, width, height)
  surface.fillStyle = '#3a4a60'
  surface.beginPath()
  surface.arc(width / 2, y, radius, 0, 2 * Math.PI)
  surface.fill()
}

function write(
  surface: CanvasRenderingContext2D,
  text: string,
  x: number,
  y: number,
  style: Partial<CanvasRenderingContext2D>,
) {
  Object.assign(surface, { font: SMALL_FONT, textAlign: 'left', textBaseline: 'top' }, style).fillText(text, x, y)
}

function onlyTrack(stream: MediaStream): MediaStreamTrack {
  const [track] = stream.getTracks()
  if (!track) throw new Error('The stream has no track.')
  return track
}
