import type { Figure } from './figure'
import { clamp, type Shape } from './shape'
import { ACC, TOOL_KINDS, type ToolKind, type ToolPart } from './tools'
import type { Values } from './values'

type Layers = Record<ToolPart['layer'], Shape>

const FAINTEST = 0.01

/** Returns what draws the tools for one frame. A tool fades, grows and slides into place. */
export function drawTools(layers: Layers) {
  const tools = TOOL_KINDS.map((kind) => drawTool(layers, kind))
  return (values: Values, figure: Figure, swing: number): void => {
    for (const tool of tools) tool(values, figure, swing)
  }
}

// Most characters never hold anything out, so a tool's shapes are made when it is first seen.
function drawTool(layers: Layers, kind: ToolKind) {
  const name = `acc_${kind}` as const
  let parts: ReturnType<typeof drawPart>[] | undefined
  return (values: Values, figure: Figure, swing: number): void => {
    const shown = clamp(values[name], 0, 1)
    if (!parts && shown < FAINTEST) return
    parts ??= ACC[kind].map((part) => drawPart(layers[part.layer].add('g', { 'data-tool': kind }), part))
    for (const part of parts) part(values, figure, shown, swing)
  }
}

function drawPart(group: Shape, { at, from: [fromX, fromY], rot = 0, scale = 1, swings, build }: ToolPart) {
  const follow = build(group)
  return (values: Values, figure: Figure, shown: number, swing: number): void => {
    group.fade(shown, 'opacity')
    if (shown < FAINTEST) return
    follow?.(figure, values)

    const away = 1 - shown
    const [x, y] = at?.(figure) ?? [0, 0]
    const angle = swings ? rot + swing * shown + 40 * away : rot
    group.place(x + fromX * away, y + fromY * away, angle, at ? (0.6 + 0.4 * shown) * scale : 1)
  }
}
