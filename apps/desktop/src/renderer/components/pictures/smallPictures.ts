import { isCheap, isTooLarge, type Points, shrunk } from './pictureCost'

const MAX_REMEMBERED = 300
const TIME_LIMIT_MS = 20_000

const remembered = new Map<string, string>()
let last: Promise<unknown> = Promise.resolve()

/** The address of what a list shows of it, if that was made before. */
export function knownSmallPicture(url: string): string | undefined {
  return remembered.get(url)
}

/** Made once for each address. Nothing for a picture that can't be read. */
export async function smallPicture(url: string, size: Points): Promise<string | undefined> {
  // One after the other: each takes the memory of all its points for a moment.
  const made = last.then(() => remembered.get(url) ?? make(url, size))
  last = made.catch(() => {})
  const small = await made.catch(() => undefined)
  if (small) remember(url, small)
  return small
}

/** For a picture that is still to be sent. Whoever asks revokes the address. */
export async function smallCopy(picture: Blob): Promise<string | undefined> {
  const whole = URL.createObjectURL(picture)
  const size = await sizeOf(whole)
  if (size && isCheap(size)) return whole
  URL.revokeObjectURL(whole)
  if (!size || isTooLarge(size)) return undefined
  const small = await shrink(picture, shrunk(size))
  return small ? URL.createObjectURL(small) : undefined
}

/** An image outside the page is read but never decoded. */
function sizeOf(url: string): Promise<Points | undefined> {
  return new Promise((resolve) => {
    const image = new Image()
    image.onload = () => resolve({ width: image.naturalWidth, height: image.naturalHeight })
    image.onerror = () => resolve(undefined)
    image.src = url
  })
}

async function make(url: string, size: Points): Promise<string | undefined> {
  const response = await fetch(url, { signal: AbortSignal.timeout(TIME_LIMIT_MS) })
  if (!response.ok) return undefined
  const picture = await response.blob()
  const small = isCheap(size, { moves: picture.type === 'image/gif' }) ? picture : await shrink(picture, shrunk(size))
  return small ? URL.createObjectURL(small) : undefined
}

/** A worker for each picture, whose end frees all that it took. */
async function shrink(picture: Blob, size: Points): Promise<Blob | null> {
  const worker = new Worker(new URL('./shrinkWorker.ts', import.meta.url), { type: 'module' })
  try {
    return await new Promise<Blob | null>((resolve) => {
      setTimeout(resolve, TIME_LIMIT_MS, null)
      worker.onerror = () => resolve(null)
      worker.onmessage = ({ data }) => resolve(data instanceof Blob ? data : null)
      worker.postMessage({ picture, size })
    })
  } finally {
    worker.terminate()
  }
}

function remember(url: string, small: string): void {
  remembered.set(url, small)
  const [oldest] = remembered
  if (remembered.size <= MAX_REMEMBERED || !oldest) return
  remembered.delete(oldest[0])
  URL.revokeObjectURL(oldest[1])
}
