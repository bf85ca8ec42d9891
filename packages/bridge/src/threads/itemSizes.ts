import type { ThreadItem } from '@varlo/protocol'

// These keep one message well below what the room takes in one call.
const PAGE_BYTES = 2_000_000
const BATCH_BYTES = 900_000
const BATCH_ITEMS = 50

/** Of items that stand oldest first. The newest is always taken. */
export function newestThatFit(items: ThreadItem[]): { items: ThreadItem[]; left: boolean } {
  let bytes = 0
  const lastLeftOut = items.findLastIndex((item, index) => {
    bytes += sizeOf(item)
    return bytes > PAGE_BYTES && index < items.length - 1
  })
  return { items: items.slice(lastLeftOut + 1), left: lastLeftOut >= 0 }
}

export function batches(items: ThreadItem[]): ThreadItem[][] {
  const all: ThreadItem[][] = []
  let bytes = 0
  for (const item of items) {
    const [batch, size] = [all.at(-1), sizeOf(item)]
    const fits = batch && batch.length < BATCH_ITEMS && bytes + size <= BATCH_BYTES
    if (fits) batch.push(item)
    else all.push([item])
    bytes = fits ? bytes + size : size
  }
  return all
}

function sizeOf(item: ThreadItem): number {
  return Buffer.byteLength(JSON.stringify(item))
}
