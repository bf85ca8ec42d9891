import { useNav } from '../../lib/navigation/nav'
import type { Run } from '../../lib/room/records'
import { hasReadableThread, previewTerminal } from '../../lib/work/work'
import { Button, type ButtonProps } from '../Button'
import type { IconName } from '../Icon'

type Way = { words: string; icon: IconName; open(): void }

/** Opens the terminal, thread or Space that a run works in. Nothing where there is none, or it is private. */
export function OpenWork({ run, hasIcon, flush }: { run: Run; hasIcon?: boolean } & Pick<ButtonProps, 'flush'>) {
  const way = useWayInto(run)
  return way ? (
    <Button variant="quiet" flush={flush} icon={hasIcon ? way.icon : undefined} onClick={way.open}>
      {way.words}
    </Button>
  ) : null
}

function useWayInto(run: Run): Way | undefined {
  const nav = useNav()
  const terminalId = previewTerminal(run)
  const { runId, spaceId } = run
  if (terminalId) return { words: 'Open terminal', icon: 'terminal', open: () => nav.openTerminal(terminalId) }
  if (hasReadableThread(run)) return { words: 'Open thread', icon: 'comment', open: () => nav.openThread(runId) }
  if (!spaceId || run.private) return undefined
  return { words: 'Open Space', icon: 'machine', open: () => nav.openSpace(spaceId) }
}
