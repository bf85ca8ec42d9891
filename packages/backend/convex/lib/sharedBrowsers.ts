/** The service runs each session under a host of one label. */
export const EMBED_URL = /^https:\/\/[a-z0-9-]+\.hyperbeam\.com\//

export const KEEP_CHOICES = ['1d', '7d', '30d', 'forever'] as const
export type Keep = (typeof KEEP_CHOICES)[number]

export const MAX_LOGINS_NAME_LENGTH = 60

interface Saver {
  memberId: string
  addedBy?: { memberId: string }
}

/** An admin, whoever saved the logins, and the person who added the agent that did. */
export function mayChange({ savedBy }: { savedBy: Saver }, me: string, isAdmin: boolean): boolean {
  return isAdmin || savedBy.memberId === me || savedBy.addedBy?.memberId === me
}
