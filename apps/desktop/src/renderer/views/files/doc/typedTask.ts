import { InputRule } from '@tiptap/core'
import { TaskItem } from '@tiptap/extension-list'
import { Fragment, type Node } from '@tiptap/pm/model'
import { type EditorState, TextSelection } from '@tiptap/pm/state'
import { canJoin } from '@tiptap/pm/transform'

const BOX = /^\[[ x]?\]\s$/i

/** By the time of its box, the dash of "- [ ] " has begun a list without boxes. */
export const TypedTaskItem = TaskItem.extend({
  addInputRules() {
    const inList = new InputRule({
      find: BOX,
      handler: ({ state, range, match }) => (isFirstInItem(state) ? makeTask(state, range, /x/i.test(match[0])) : null),
    })
    return [inList, ...(this.parent?.() ?? [])]
  },
})

function isFirstInItem({ selection: { $from } }: EditorState): boolean {
  const isInList = $from.depth > 2 && $from.node(-2).type.name === 'bulletList'
  return isInList && $from.index(-1) === 0
}

/** Takes the item out of its list, which goes on above and below it. */
function makeTask({ tr, schema }: EditorState, { from, to }: { from: number; to: number }, isChecked: boolean): void {
  const { taskList, taskItem } = schema.nodes
  if (!taskList || !taskItem) return
  tr.delete(from, to)
  const $from = tr.doc.resolve(from)
  const [list, start, index] = [$from.node(-2), $from.before(-2), $from.index(-2)]
  const part = (items: readonly Node[]) => (items.length > 0 ? [list.copy(Fragment.from(items))] : [])
  const above = part(list.children.slice(0, index))
  const task = taskList.create(null, taskItem.create({ checked: isChecked }, $from.node(-1).content))
  tr.replaceWith(start, start + list.nodeSize, [...above, task, ...part(list.children.slice(index + 1))])
  const taskStart = start + (above[0]?.nodeSize ?? 0)
  tr.setSelection(TextSelection.create(tr.doc, taskStart + 3))
  const isBelowTasks = tr.doc.resolve(taskStart).nodeBefore?.type === taskList
  if (isBelowTasks && canJoin(tr.doc, taskStart)) tr.join(taskStart)
}
