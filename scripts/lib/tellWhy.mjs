// Loaded into Electron's installer, which would print a stack where it fails, and of a failed connection not the reason.
const { fetch } = globalThis
let reason

globalThis.fetch = async (...request) => {
  try {
    return await fetch(...request)
  } catch (error) {
    let cause = error
    while (cause.cause) cause = cause.cause
    reason = cause.message || cause.code
    throw error
  }
}
console.error = (stack) => {
  const [first] = String(stack).split('\n')
  process.stderr.write(`Electron couldn't be fetched: ${reason ?? first.replace(/^\w*Error: /, '')}\n`)
}
