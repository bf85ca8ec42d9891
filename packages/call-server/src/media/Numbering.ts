/**
 * One count of a viewer's stream, such as its sequence numbers. Every layer counts for itself, and goes on counting
 * while the viewer is paused; the viewer must see neither.
 */
export class Numbering {
  private shift = 0
  private newest?: number
  /** How far the count has come since the last seam. */
  private sinceSeam = 0

  constructor(private readonly bits: number) {}

  /** From now on `source` stands for the newest number given out, plus `step`. */
  continueAt(source: number, step = 1): void {
    this.newest = this.newest === undefined ? source : this.wrap(this.newest + step)
    this.shift = this.newest - source
    this.sinceSeam = 0
  }

  forViewer(source: number): number {
    const number = this.wrap(source + this.shift)
    const ahead = this.aheadOfNewest(number)
    if (ahead > 0) {
      this.newest = number
      this.sinceSeam += ahead
    }
    return number
  }

  /** Whether a source's number comes from before the seam, and so stands for nothing. */
  isBeforeSeam(source: number): boolean {
    return -this.aheadOfNewest(this.wrap(source + this.shift)) > this.sinceSeam
  }

  forSource(number: number): number {
    return this.wrap(number - this.shift)
  }

  private aheadOfNewest(number: number): number {
    const half = 2 ** (this.bits - 1)
    return this.wrap(number - (this.newest ?? number) + half) - half
  }

  private wrap(number: number): number {
    const size = 2 ** this.bits
    return ((number % size) + size) % size
  }
}
