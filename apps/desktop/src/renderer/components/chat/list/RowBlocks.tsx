import { type ReactNode, useMemo } from 'react'

const GUESSED_HEIGHT_PX = 64

export interface ListedRow {
  id: string
  /** Neighbours with the same number share a box, which React and the browser pass over whole while it is far away. */
  block: number
}

interface RowBlocksProps<Row> {
  rows: Row[]
  drawn: ReadonlySet<string>
  /** Of rows that were drawn earlier. */
  heights: ReadonlyMap<string, number>
  draw: (row: Row) => ReactNode
}

export function RowBlocks<Row extends ListedRow>({ rows, ...drawing }: RowBlocksProps<Row>) {
  const blocks = useMemo(() => inBlocks(rows), [rows])
  return [...blocks].map(([block, inBlock]) => <Block key={block} rows={inBlock} {...drawing} />)
}

function inBlocks<Row extends ListedRow>(rows: Row[]): Map<number, Row[]> {
  const blocks = new Map<number, Row[]>()
  for (const row of rows) {
    if (!blocks.has(row.block)) blocks.set(row.block, [])
    blocks.get(row.block)?.push(row)
  }
  return blocks
}

function Block<Row extends ListedRow>({ rows, drawn, heights, draw }: RowBlocksProps<Row>) {
  const drawHere = rows.some(({ id }) => drawn.has(id)) ? draw : undefined
  const drawnHere = drawHere && drawn
  return useMemo(
    () => (
      <div data-far={!drawHere || undefined}>
        {rows.map((row) =>
          drawnHere?.has(row.id) ? (
            <div key={row.id} data-row={row.id}>
              {drawHere?.(row)}
            </div>
          ) : (
            <div key={row.id} data-row={row.id} style={{ height: heights.get(row.id) ?? GUESSED_HEIGHT_PX }} />
          ),
        )}
      </div>
    ),
    [rows, drawnHere, drawHere, heights],
  )
}
