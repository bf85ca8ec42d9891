import { api } from '@varlo/backend/api'
import { useZozuQuery } from '../../lib/session'

/** A room without mail settings offers no mail: it could only fail. Nothing until the room has said. */
export function useCanSendMail(): boolean | undefined {
  return useZozuQuery(api.teams.settings, {})?.canSendMail
}
