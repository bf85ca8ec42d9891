import { Extension } from '@tiptap/core'
import { TableCell, TableHeader } from '@tiptap/extension-table'
import { Fragment, DOMParser as HtmlReader, type Node, type Schema, Slice } from '@tiptap/pm/model'
import { type EditorState, Plugin } from '@tiptap/pm/state'

// In Markdown a cell is a part of one line.
const ONE_LINE = { content: 'paragraph' }

/** Enter and pasted paragraphs break the line within the cell: anything else would end the table there. */
const CellLines = Extension.create({
  name: 'cellLines',
  // Before the list, code and paragraph keys.
  priority: 1000,
  addKeyboardShortcuts: () => ({
    Enter: ({ editor }) => isInCell(editor.state) && editor.commands.setHardBreak(),
  }),
  addProseMirrorPlugins: () => [
    new Plugin({
      props: {
        // The editor itself would read two paragraphs as two cells, and write them over those that are there.
        handlePaste({ state, dispatch }, { clipboardData }) {
          const html = clipboardData?.getData('text/html') ?? ''
          if (!isInCell(state) || /<t[dhr]\b/i.test(html)) return false
          const pasted = html
            ? blocksOf(html, state.schema)
            : (clipboardData?.getData('text/plain').split(/[\r\n]+/) ?? [])
          dispatch(state.tr.replaceSelection(linesOf(pasted, state.schema)).scrollIntoView())
          return true
        },
      },
    }),
  ],
})

export const TABLE_CELLS = [TableCell.extend(ONE_LINE), TableHeader.extend(ONE_LINE), CellLines]

function isInCell({ selection: { $from, $to } }: EditorState): boolean {
  return $from.sameParent($to) && $from.depth > 1 && /cell/.test($from.node(-1).type.spec.tableRole ?? '')
}

function blocksOf(html: string, schema: Schema): (readonly Node[])[] {
  const blocks: (readonly Node[])[] = []
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  HtmlReader.fromSchema(schema)
    .parse(body)
    .descendants((node) => {
      if (node.isTextblock) blocks.push(node.children)
      return !node.isTextblock
    })
  return blocks
}

function linesOf(lines: (string | readonly Node[])[], schema: Schema): Slice {
  const content = lines
    .filter((line) => line.length > 0)
    .flatMap((line, index) => [
      ...(index > 0 ? [schema.node('hardBreak')] : []),
      ...(typeof line === 'string' ? [schema.text(line)] : line),
    ])
  return new Slice(Fragment.fromArray(content), 0, 0)
}
