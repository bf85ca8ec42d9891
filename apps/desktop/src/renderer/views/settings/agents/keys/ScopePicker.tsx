/*
 * Holds the words for each scope and draws them as a list of checkboxes. The picker keeps no state
 * of its own: the parent owns the ticked list, passes it in as `value`, and gets a new array for
 * each tick. `scopeLabel` serves callers that have a scope id and need its short name.
 */
import { SCOPE_IDS, type Scope } from '@varlo/backend/lib/scopes'
import { Checkbox } from '../../../../components/Checkbox'

export const DEFAULT_SCOPES: Scope[] = ['messages.post', 'zozu.read']

/**
 * The `Record` type makes a scope without words a type error, so a new scope in the backend's type
 * needs an entry here.
 */
export const SCOPES: Record<Scope, { label: string; detail: string }> = {
  'messages.post': { label: 'Post messages', detail: 'Post and reply in visible channels' },
  'zozu.read': { label: 'Read projects', detail: 'Read tasks, runs, files, channels and machines' },
  'work.manage': { label: 'Manage work', detail: 'Create projects, channels and tasks, and file runs' },
  'runs.start': { label: 'Start runs', detail: 'Start and stop runs, and make profiles' },
  'terminals.drive': { label: 'Control terminals', detail: 'Type, suggest, and control terminals' },
  'browsers.use': {
    label: 'Use shared browsers',
    detail: 'Start, join and control them, which uses Hyperbeam minutes',
  },
  'spaces.drive': { label: 'Control Spaces', detail: 'Click, type and take screenshots on a Space it controls' },
  'approvals.answer': { label: 'Answer approvals', detail: 'Allow or deny commands for others' },
  'people.invite': { label: 'Invite people', detail: 'Send invites and add agents' },
  'pairs.join': { label: 'Join Pairs', detail: 'Join cross-team Pairs with a pair code' },
  'machines.manage': { label: 'Manage machines', detail: 'Slots, access, profiles, link and unlink' },
  'team.admin': { label: 'Team settings', detail: 'Manage roles and members' },
}

/** A room that is newer than the window may know more scopes. */
export function scopeLabel(scope: Scope): string {
  // The type promises an entry, but at run time an unknown id finds none. It is then shown as the
  // raw id instead of throwing.
  return SCOPES[scope]?.label ?? scope
}

interface ScopePickerProps {
  value: Scope[]
  /** The list keeps the order in which they were ticked. */
  onChange: (scopes: Scope[]) => void
  help?: string
}

/**
 * Rows follow `SCOPE_IDS`, while `value` follows the ticking. From messages.post and zozu.read,
 * ticking runs.start appends it as third; unticking messages.post then leaves zozu.read and
 * runs.start.
 */
export function ScopePicker({ value, onChange, help }: ScopePickerProps) {
  return (
    <fieldset className="agents-scopes">
      <legend className="label">Scopes</legend>
      {SCOPE_IDS.map((scope) => (
        <Checkbox
          key={scope}
          checked={value.includes(scope)}
          help={SCOPES[scope].detail}
          onChange={(isTicked) => onChange(isTicked ? [...value, scope] : value.filter((other) => other !== scope))}
        >
          {SCOPES[scope].label}
        </Checkbox>
      ))}
      {help && <p className="help">{help}</p>}
    </fieldset>
  )
}
