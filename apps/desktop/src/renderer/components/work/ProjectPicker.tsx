import type { Id } from '@varlo/backend/dataModel'
import type { Project } from '../../lib/room/records'
import type { Naming } from '../Field'
import { NONE, Picker } from '../Picker'

interface ProjectPickerProps extends Naming {
  /** Absent while they load. */
  projects: readonly Project[] | undefined
  value: Id<'projects'> | undefined
  onChange: (projectId: Id<'projects'> | undefined) => void
  quiet?: boolean
}

/** "No project", then the team's projects. */
export function ProjectPicker({ projects, value, onChange, ...rest }: ProjectPickerProps) {
  const icon = 'folder' as const
  const options = projects?.map(({ projectId, name }) => ({ value: projectId, label: name, icon })) ?? []
  return (
    <Picker
      {...rest}
      value={value ?? NONE}
      options={[{ value: NONE, label: 'No project', icon }, ...options]}
      placeholder={projects ? 'Choose a project' : 'Loading projects'}
      onChange={(picked) => onChange(picked === NONE ? undefined : picked)}
    />
  )
}
