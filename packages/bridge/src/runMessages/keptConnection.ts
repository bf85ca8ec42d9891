/** A follower's one connection to its session: opened when it is needed, and again after it has closed. */
export class KeptConnection<Connection extends { close(): void }> {
  /** While one is open. */
  current: Connection | undefined
  isClosed = false
  private opening: Promise<Connection> | undefined

  /** `open` is to call `onClose` when what it opened has closed. */
  constructor(private readonly open: (onClose: () => void) => Promise<Connection>) {}

  get(): Promise<Connection> {
    if (this.isClosed) return Promise.reject(new Error('This terminal ended.'))
    if (this.opening) return this.opening
    const forget = () => {
      if (this.opening !== opening) return
      this.opening = undefined
      this.current = undefined
    }
    const opening: Promise<Connection> = this.open(forget)
    this.opening = opening
    opening.then((connection) => {
      if (this.opening === opening) this.current = connection
      else connection.close()
    }, forget)
    return opening
  }

  close(): void {
    this.isClosed = true
    this.current?.close()
    this.opening = undefined
    this.current = undefined
  }
}
