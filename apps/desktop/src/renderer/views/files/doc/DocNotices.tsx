import type { MouseEvent } from 'react'
import { Button } from '../../../components/Button'
import { Notice } from '../../../components/Notice'
import type { DocSession, DocState } from './docSession'

/** What the person must decide: about a text found on this computer, and about a save that failed. */
export function DocNotices({
  session,
  state: { offers, conflict, isSaving },
}: {
  session: DocSession
  state: DocState
}) {
  const [offer] = offers
  return (
    <>
      {offer && (
        <Notice tone="waiting" role="alert" className="doc-decision">
          <span>Unsaved edits found on this computer.</span>
          <div>
            <Button small onClick={backToText(() => session.discard(offer))}>
              Discard
            </Button>
            <Button small variant="primary" disabled={isSaving} onClick={backToText(() => session.restore(offer))}>
              Restore
            </Button>
          </div>
        </Notice>
      )}
      {conflict && (
        <Notice tone="waiting" role="alert" className="doc-decision">
          <span>{conflict} Your edits aren't saved.</span>
          <div>
            <Button small disabled={isSaving} onClick={backToText(() => session.loadTheirs())}>
              Load their version
            </Button>
            <Button small disabled={isSaving} onClick={backToText(() => session.saveMine())}>
              Save mine over it
            </Button>
          </div>
        </Notice>
      )}
    </>
  )
}

/** The pressed button goes, and the editor may be another one afterwards. */
function backToText(decide: () => unknown) {
  return ({ currentTarget }: MouseEvent) => {
    const doc = currentTarget.closest('.doc')
    requestAnimationFrame(() =>
      doc?.querySelector<HTMLElement>('.doc-text, .doc-source')?.focus({ preventScroll: true }),
    )
    return decide()
  }
}
