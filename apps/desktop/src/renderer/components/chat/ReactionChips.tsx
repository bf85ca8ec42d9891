import { reactedBy } from '../../lib/chat'
import type { Message } from '../../lib/room/records'
import { Icon } from '../Icon'
import { Tip } from '../Tip'
import './ReactionChips.css'

interface ReactionChipsProps {
  reactions: Message['reactions']
  onToggle: (emoji: string, mine: boolean) => void
  onAdd?: () => void
  readOnly?: boolean
}

export function ReactionChips({ reactions, onToggle, onAdd, readOnly }: ReactionChipsProps) {
  if (reactions.length === 0) return null
  return (
    <div className="reactions" data-beside-writing>
      {reactions.map(({ emoji, count, mine, names }) => {
        const who = reactedBy(names, count, emoji)
        return (
          <Tip key={emoji} label={who} side="top">
            <button
              type="button"
              aria-label={`${emoji} ${count}. ${who}. ${mine ? 'Remove yours' : 'Add yours'}`}
              aria-pressed={mine}
              aria-disabled={readOnly}
              onClick={() => !readOnly && onToggle(emoji, mine)}
            >
              <span>{emoji}</span> {count}
            </button>
          </Tip>
        )
      })}
      {onAdd && !readOnly && (
        <Tip label="Add a reaction" side="top">
          <button type="button" aria-label="Add a reaction" data-add onClick={onAdd}>
            <Icon name="smile" />
          </button>
        </Tip>
      )}
    </div>
  )
}
