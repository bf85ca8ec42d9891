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
  const edit = useAct(api.files.edit)

  async function saveAgain() {
    let { content } = doc
    const saved = await save({ projectId, name, content, onlyIfNew: true })
    if (!saved) return
    // Whoever wrote on meanwhile loses none of it.
    for (let { fileId, version } = saved; doc.content !== content; ) {
      content = doc.content
      const edited = await edit({ fileId, content, baseVersion: version })
      if (!edited) return
      version = edited.version
    }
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
