import { useEffect, useRef, useState } from 'react'
import { decodeWithPicks, encodeMentions, type Mentionable, type MentionPick, type MessageFormat } from '../../lib/chat'
import { useOneAtATime } from '../../lib/react/oneAtATime'
import { Button } from '../Button'
import { MentionInput } from './MentionInput'
import '../Input.css'
import './InlineEditor.css'

interface InlineEditorProps {
  body: string
  format?: MessageFormat
  members: readonly Mentionable[]
  addressedRuns: readonly { runId: string; label: string }[]
  me: string
  everyone?: boolean
  /** Answers whether the save went through. */
  onSave: (body: string) => Promise<boolean>
  onCancel: () => void
}

type Written = { text: string; picks: MentionPick[] }

export function InlineEditor({
  body,
  format,
  members,
  addressedRuns,
  me,
  everyone,
  onSave,
  onCancel,
}: InlineEditorProps) {
  const isMarkdown = format !== 'html'
  const nameOf = (id: string) =>
    members.find(({ memberId }) => memberId === id)?.name ?? addressedRuns.find(({ runId }) => runId === id)?.label
  const [opened] = useState<Written>(() => (isMarkdown ? decodeWithPicks(body, nameOf) : { text: body, picks: [] }))
  const [text, setText] = useState(opened.text)
  const [picks, setPicks] = useState(opened.picks)
  const [alone, isBusy] = useOneAtATime()
  const box = useRef<HTMLTextAreaElement>(null)
  const isBlank = text.trim() === ''

  useEffect(() => {
    box.current?.focus()
    box.current?.setSelectionRange(opened.text.length, opened.text.length)
  }, [opened])

  async function save() {
    if (isUnchanged(opened, { text, picks: isMarkdown ? picks : [] })) return onCancel()
    if (isBlank) return
    const kept = addressedRuns.map(({ runId }) => runId)
    const isSaved = await onSave(isMarkdown ? encodeMentions(text, members, picks, { kept }).body : text)
    // By now the view may have opened another message's editor, which must stay.
    if (isSaved && box.current) onCancel()
  }

  return (
    <div className="inline-editor">
      <MentionInput
        className="input"
        label="Edit message"
        inputRef={box}
        value={text}
        onChange={setText}
        picks={picks}
        onPicks={setPicks}
        members={members}
        me={me}
        everyone={everyone && isMarkdown}
        minHeight={56}
        autoGrow={isMarkdown}
        enterSends={isMarkdown}
        onSubmit={() => alone(save)}
        onCancel={onCancel}
      />
      <footer>
        <span className="help grow">{isMarkdown ? 'Enter' : '⌘↵'} saves, Escape cancels</span>
        <Button variant="quiet" small onClick={onCancel}>
          Cancel
        </Button>
        <Button variant="primary" small disabled={isBusy || isBlank} onClick={() => alone(save)}>
          Save
        </Button>
      </footer>
    </div>
  )
}

/** The same words are a change when one "@Name" now stands for another of that name. */
function isUnchanged(opened: Written, now: Written): boolean {
  if (now.text.trim() !== opened.text.trim()) return false
  const moved = now.text.search(/\S/) - opened.text.search(/\S/)
  return now.picks.every((pick) =>
    opened.picks.some(({ start, memberId }) => start + moved === pick.start && memberId === pick.memberId),
  )
}
