/** A failure worded for the person or agent. Only these pass through the local socket word for word. */
export class LocalRequestError extends Error {
  override name = 'LocalRequestError'
}
