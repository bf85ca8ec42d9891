/** True when `work` settled in time, however it ended. */
export async function waitAtMost(work: Promise<unknown>, ms: number): Promise<boolean> {
  let timer: ReturnType<typeof setTimeout> | undefined
  const timeIsUp = new Promise<false>((resolve) => {
    timer = setTimeout(resolve, ms, false)
  })
  const isSettled = await Promise.race([Promise.allSettled([work]).then(() => true), timeIsUp])
  clearTimeout(timer)
  return isSettled
}
