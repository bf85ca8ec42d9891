import { api } from '@varlo/backend/api'
import { Button } from '../../components/Button'
import { Notice } from '../../components/Notice'
import type { FileId, ProjectFile } from '../../lib/room/records'
import { useAct, useSoftZozuQuery } from '../../lib/session'
import type { DocHandle } from './doc/DocViewer'

interface DeletedDocProps {
  file: ProjectFile
  doc: DocHandle
  onReplaced: (fileId: FileId) => void
}

/** Over the text that someone was writing, which is nowhere else by now. */
export function DeletedDoc({ file: { fileId, projectId, name }, doc, onReplaced }: DeletedDocProps) {
  const [deletion] = useSoftZozuQuery(api.activity.list, { target: fileId, limit: 1 }, []) ?? []
  const save = useAct(api.files.save, { success: 'File created' })

  async function saveAgain() {
    const saved = await save({ projectId, name, content: doc.content, onlyIfNew: true })
    if (!saved) return
    // Nothing of it is unsaved any more.
    doc.loadTheirs()
    onReplaced(saved.fileId)
  }

  return (
    <Notice tone="waiting" role="alert" className="doc-decision">
      <span>{deletion?.actor.name ?? 'Someone'} deleted this Doc. Your text is still here.</span>
      <div>
        <Button small variant="primary" onClick={saveAgain}>
          Save as a new Doc
        </Button>
      </div>
    </Notice>
  )
}
