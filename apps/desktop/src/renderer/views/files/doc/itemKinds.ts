import { Fragment, type Node } from '@tiptap/pm/model'
import { type Mappable, Step, StepResult } from '@tiptap/pm/transform'

/** Makes items notes or tasks, all in one step: with one for each, a long list would hold the window up for seconds. */
export class ItemKinds extends Step {
  /** What the item at each place becomes, without its content. */
  constructor(private readonly kinds: Map<number, Node>) {
    super()
  }

  apply(doc: Node): StepResult {
    return StepResult.ok(this.changed(doc, -1))
  }

  invert(doc: Node): Step {
    const former = new Map<number, Node>()
    for (const place of this.kinds.keys()) {
      const item = doc.nodeAt(place)
      if (item) former.set(place, item.copy())
    }
    return new ItemKinds(former)
  }

  map(mapping: Mappable): Step {
    const moved = new Map<number, Node>()
    for (const [place, kind] of this.kinds) {
      const { pos, deletedAfter } = mapping.mapResult(place)
      if (!deletedAfter) moved.set(pos, kind)
    }
    return new ItemKinds(moved)
  }

  toJSON() {
    return { stepType: 'itemKinds', kinds: [...this.kinds] }
  }

  /** A block without such items stays the same one, and so keeps its spelling. */
  private changed(block: Node, place: number): Node {
    const children: Node[] = []
    block.forEach((child, offset) => {
      children.push(child.isTextblock ? child : this.changed(child, place + 1 + offset))
    })
    const isSame = children.every((child, index) => child === block.child(index))
    return (this.kinds.get(place) ?? block).copy(isSame ? block.content : Fragment.from(children))
  }
}
