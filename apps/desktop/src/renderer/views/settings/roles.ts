/*
 * The words for the two roles, and the same roles as options for a picker.
 */
import type { Option } from '../../components/option'
import type { Member } from '../../lib/room/records'

export const ROLE_LABELS = { admin: 'Admin', member: 'Member' }

export const ROLES: Option<Member['role']>[] = [
  { value: 'admin', label: ROLE_LABELS.admin },
  { value: 'member', label: ROLE_LABELS.member },
]
