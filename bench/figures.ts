export interface Figure {
  name: string
  value: number
  unit: string
  atMost?: number
  atLeast?: number
  /** The same work without our code, or on a small input, measured in the same run. */
  baseline?: { name: string; value: number; unit?: string }
}

/** A missed target is printed, not failed: figures depend on the machine and on what else it is doing. */
export function report({ name, value, unit, atMost, atLeast, baseline }: Figure): void {
  // A value that isn't a number is neither.
  const isMet = value <= (atMost ?? Infinity) && value >= (atLeast ?? -Infinity)
  const notes = [
    atMost !== undefined && `at most ${rounded(atMost)}`,
    atLeast !== undefined && `at least ${rounded(atLeast)}`,
    baseline && `${baseline.name}: ${rounded(baseline.value)} ${baseline.unit ?? unit}`,
  ].filter(Boolean)
  console.log(`${isMet ? 'ok    ' : 'MISSED'} ${name}: ${rounded(value)} ${unit} (${notes.join('; ')})`)
}

export function percentile(samples: number[], rank: number): number {
  const sorted = samples.toSorted((a, b) => a - b)
  return sorted[Math.max(0, Math.ceil((rank / 100) * sorted.length) - 1)] ?? Number.NaN
}

/** Milliseconds that each of `count` runs took, one after the other. */
export async function timeEach(count: number, run: (index: number) => unknown): Promise<number[]> {
  const samples: number[] = []
  for (let index = 0; index < count; index++) {
    const start = performance.now()
    await run(index)
    samples.push(performance.now() - start)
  }
  return samples
}

function rounded(value: number): string {
  return Number(value.toPrecision(3)).toLocaleString('en-US', { maximumFractionDigits: 4 })
}
