type Attributes = Record<string, string | number>

export const ROUND = { 'stroke-linecap': 'round', 'stroke-linejoin': 'round' }

/** An SVG element that is written to only when a value changes: every write makes the browser paint again. */
export class Shape {
  readonly element: SVGElement
  private readonly written = new Map<string, string | number>()

  constructor(parent: Element, tag: string, attributes: Attributes = {}) {
    this.element = parent.appendChild(document.createElementNS('http://www.w3.org/2000/svg', tag))
    for (const [name, value] of Object.entries(attributes)) this.set(name, value)
  }

  add(tag: string, attributes?: Attributes): Shape {
    return new Shape(this.element, tag, attributes)
  }

  set(name: string, value: string | number): this {
    if (this.written.get(name) === value) return this
    this.written.set(name, value)
    this.element.setAttribute(name, String(value))
    return this
  }

  /** A lone fill or stroke fades by its own opacity, which spares the browser a layer. */
  fade(opacity: number, by: 'opacity' | 'fill-opacity' | 'stroke-opacity' = 'fill-opacity'): this {
    return this.set(by, hundredths(clamp(opacity, 0, 1)))
  }

  /** For circles and ellipses; cheaper to paint than `place`. */
  centre(x: number, y: number): this {
    return this.set('cx', tenths(x)).set('cy', tenths(y))
  }

  /** Moves the element's origin to a point, turned by `degrees`. */
  place(x: number, y: number, degrees = 0, scale = 1): this {
    const moved = `translate(${tenths(x)} ${tenths(y)}) rotate(${tenths(degrees)})`
    return this.set('transform', scale === 1 ? moved : `${moved} scale(${scale.toFixed(3)})`)
  }
}

/** Path data with its numbers rounded to two decimals. */
export function path(commands: TemplateStringsArray, ...numbers: number[]): string {
  return numbers.reduce<string>(
    (data, number, index) => data + hundredths(number) + commands[index + 1],
    commands[0] ?? '',
  )
}

export function clamp(value: number, least: number, most: number): number {
  return Math.min(most, Math.max(least, value))
}

export function tenths(value: number): number {
  return Math.round(value * 10) / 10
}

export function hundredths(value: number): number {
  return Math.round(value * 100) / 100
}

export function radians(degrees: number): number {
  return (degrees * Math.PI) / 180
}

export function rgb(...channels: number[]): string {
  return `rgb(${channels.map((channel) => Math.trunc(clamp(channel, 0, 255))).join(' ')})`
}
