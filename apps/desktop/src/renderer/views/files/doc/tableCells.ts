import { Extension } from '@tiptap/core'
import { TableCell, TableHeader } from '@tiptap/extension-table'
import { Fragment, type Node, Slice } from '@tiptap/pm/model'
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
        handlePaste(view, _event, slice) {
          const isTable = slice.content.firstChild?.type.spec.tableRole !== undefined
          if (isTable || !isInCell(view.state)) return false
          view.dispatch(view.state.tr.replaceSelection(linesOf(slice)).scrollIntoView())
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

function linesOf(slice: Slice): Slice {
  const lines: Node[] = []
  slice.content.descendants((node) => {
    if (node.isBlock && !node.isTextblock) return true
    if (node.isTextblock && lines.length > 0) lines.push(node.type.schema.node('hardBreak'))
    lines.push(...(node.isTextblock ? node.children : [node]))
    return false
  })
  return new Slice(Fragment.fromArray(lines), 0, 0)
}
