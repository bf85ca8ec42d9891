import { VellMascot } from '../../characters/VellMascot'
import { type Summary, vellLine } from './summaryWords'

export function VellSays(summary: Summary) {
  const { needs, working, zero, fresh } = summary
  return (
    <div className="inbox-says">
      <VellMascot size={zero ? 44 : 28} state={zero ? 'done' : needs > 0 ? 'waiting' : 'idle'} />
      <p>
        {vellLine(summary)}
        {zero && working === 0 && !fresh && <span className="hush"> Nothing running.</span>}
      </p>
    </div>
  )
}
