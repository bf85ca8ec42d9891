import type { Access } from '@varlo/protocol'
import { Chip } from '../../../components/Chip'
import { ACCESS_ICON } from '../../../components/work/accessSentences'
import { ACCESS_META } from '../../../lib/words/format'
import './pieces.css'

interface GoingRowProps {
  title: string
  /** The parts of the second line; what is false or missing is left out. */
  facts: (string | false | undefined)[]
  access?: Access
  loweredFrom?: Access
  onOpen: () => void
}

/** Something that a machine shares now. */
export function GoingRow({ title, facts, access, loweredFrom, onOpen }: GoingRowProps) {
  return (
    <button type="button" className="going-row" onClick={onOpen}>
      <span className="grow">
        <span className="cut">{title}</span>
        <span className="help cut">{facts.filter(Boolean).join(', ')}</span>
      </span>
      {access && (
        <Chip icon={ACCESS_ICON[access]} amber={Boolean(loweredFrom)}>
          {ACCESS_META[access].label}
          {loweredFrom && `, was ${ACCESS_META[loweredFrom].label}`}
        </Chip>
      )}
    </button>
  )
}
