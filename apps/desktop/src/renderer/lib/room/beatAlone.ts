/** Sends no beat while one is under way. Without a network, each would wait for it, and all go out before the first words. */
export function beatAlone(send: () => unknown): () => Promise<void> {
  let isUnderWay = false
  return async () => {
    if (isUnderWay) return
    isUnderWay = true
    try {
      await send()
    } finally {
      isUnderWay = false
    }
  }
}
