import { api } from '@varlo/backend/api'
import { numberedName } from '@varlo/backend/lib/fileRules'
import { refusalReason } from '@varlo/protocol/refusals'
import { Button } from '../../components/Button'
import { Notice } from '../../components/Notice'
import type { FileId, ProjectFile } from '../../lib/room/records'
import { errorMessage, useAct, useToast, useZozuMutation } from '../../lib/session'
import { useDeleter } from './DeletedFile'
import type { DocHandle } from './doc/DocViewer'

interface DeletedDocProps {
  file: ProjectFile
  doc: DocHandle
  /** With the Doc that has taken its place, if there is one. */
  onGone: (replacedBy?: FileId) => void
}

/** Over the text that someone was writing, which is nowhere else by now. */
export function DeletedDoc({ file: { fileId, projectId, name }, doc, onGone }: DeletedDocProps) {
  const deleter = useDeleter(fileId) ?? 'Someone'
  const save = useZozuMutation(api.files.save)
  const edit = useAct(api.files.edit)
  const { show } = useToast()

  /** Whoever deletes a Doc may have made another one of its name, as agents do that write it anew. */
  async function saveAsNew(content: string, number = 1) {
    try {
      const saved = await save({ projectId, name: numberedName(name, number), content, onlyIfNew: true })
      show('File created', true)
      return saved
    } catch (error) {
      if (refusalReason(error)?.code === 'conflict') return saveAsNew(content, number + 1)
      show(errorMessage(error))
      return undefined
    }
  }

  async function saveAgain() {
    let { content } = doc
    const saved = await saveAsNew(content)
    if (!saved) return
    // Whoever wrote on meanwhile loses none of it.
    for (let { fileId, version } = saved; doc.content !== content; ) {
      content = doc.content
      const edited = await edit({ fileId, content, baseVersion: version })
      if (!edited) return
      version = edited.version
    }
    doc.forget()
    onGone(saved.fileId)
  }

  function discard() {
    doc.forget()
    onGone()
  }

  return (
    <Notice tone="waiting" role="alert" className="doc-decision">
      <span>{deleter} deleted this Doc. Your text is still here.</span>
      <div>
        <Button small onClick={discard}>
          Discard
        </Button>
        <Button small variant="primary" onClick={saveAgain}>
          Save as a new Doc
        </Button>
      </div>
    </Notice>
  )
}
