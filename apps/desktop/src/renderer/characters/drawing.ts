import { drawAntenna } from './drawAntenna'
import { drawBody } from './drawBody'
import { drawFace } from './drawFace'
import { drawTools } from './drawTools'
import type { Frame } from './drift'
import { figureOf } from './figure'
import { clamp, radians, Shape, tenths } from './shape'

const BASE_X = 100
const BASE_Y = 168

let drawingCount = 0

/**
 * A rig's SVG. Everything but the shadow is drawn around the body's centre in one group, so that a bounce or a
 * sway rewrites that group's transform and leaves the paths alone.
 */
export class Drawing {
  private readonly svg: Shape
  private readonly shadow: Shape
  private readonly group: Shape
  private readonly antenna
  private readonly body
  private readonly face
  private readonly tools

  constructor(host: Element, size: number, label: string) {
    const id = `cast-${++drawingCount}`
    const frame = { viewBox: '0 0 200 200', width: size, height: size, overflow: 'visible' }
    this.svg = new Shape(host, 'svg', { ...frame, role: 'img', 'aria-label': label })
    this.shadow = this.svg.add('ellipse', { cx: BASE_X, cy: 172, ry: 6 })
    this.group = this.svg.add('g')

    // In the order of painting.
    this.antenna = drawAntenna(this.group.add('g'), id)
    const back = this.group.add('g')
    this.body = drawBody(this.group, id)
    this.face = drawFace(this.group)
    this.tools = drawTools({ back, front: this.group.add('g') })
  }

  draw({ values, blink, swing }: Frame): void {
    const figure = figureOf(values)

    const lift = clamp(-values.y / 20, 0, 1)
    this.shadow.set('rx', tenths(0.42 * figure.w * (1 - 0.3 * lift))).fade(0.22 * (1 - 0.5 * lift))

    // The body turns about the middle of its base.
    const angle = radians(values.rot)
    const toCentre = figure.h / 2
    this.group.place(BASE_X + toCentre * Math.sin(angle), BASE_Y + values.y - toCentre * Math.cos(angle), values.rot)

    this.antenna(values, figure)
    this.body(values, figure)
    this.face(values, figure, blink)
    this.tools(values, figure, swing)
  }

  /** While it moves it has a layer of its own, so that what lies around it isn't painted again. */
  setMoving(isMoving: boolean): void {
    this.svg.element.style.willChange = isMoving ? 'transform' : ''
  }

  remove(): void {
    this.svg.element.remove()
  }
}
