import { shortName } from '../../../lib/chat'
import type { MessageAttachment, Project } from '../../../lib/room/records'
import { Button } from '../../Button'
import { Menu, MenuGroup, MenuItem } from '../../Menu'

export interface Saving {
  projects?: readonly Project[]
  onSave?: (attachmentIndex: number, projectId: Project['projectId']) => unknown
}

export function SaveMenu({ file, projects, onSave }: Saving & { file: MessageAttachment }) {
  if (!onSave || !projects?.length || file.kind === 'file') return null
  const trigger = (
    <Button variant="quiet" icon="folder">
      Save to project
    </Button>
  )
  return (
    <Menu trigger={trigger} className="attachment-save">
      <MenuGroup
        label={
          <>
            Save to project <span className="cut">{shortName(file.name)}</span>
          </>
        }
      >
        {projects.map(({ projectId, name }) => (
          <MenuItem key={projectId} icon="folder" onClick={() => onSave(file.index, projectId)}>
            {name}
          </MenuItem>
        ))}
      </MenuGroup>
    </Menu>
  )
}
