import { type Infer, v } from 'convex/values'
import { appToken, ask, GitHubError, installationToken } from './client'
import type { Installation, Offer, Repo } from './tables'

// What GitHub says of the App's installations, in actions.

const PAGE_SIZE = 100
const MAX_CHECKED = 50
const MAX_REPO_PAGES = 100

const vUser = v.object({ id: v.number(), login: v.string() })
const vListed = v.object({
  id: v.number(),
  // An enterprise has neither.
  account: v.object({
    id: v.number(),
    login: v.optional(v.string()),
    type: v.optional(v.string()),
    avatar_url: v.string(),
  }),
  repository_selection: v.string(),
  suspended_at: v.optional(v.union(v.null(), v.string())),
})
const vInstallations = v.object({ installations: v.array(vListed) })
const vMembership = v.object({ state: v.string(), role: v.string() })
const vRepos = v.object({
  repositories: v.array(
    v.object({ id: v.number(), full_name: v.string(), private: v.boolean(), archived: v.boolean() }),
  ),
})

type User = Infer<typeof vUser>
type Listed = Infer<typeof vListed>

/** Who signed in at GitHub, and what they see there. `claimedId` comes from the address, and proves nothing. */
export async function readOffers(token: string, claimedId: number): Promise<{ githubLogin: string; offers: Offer[] }> {
  const { user, listed } = await readSeen(token)
  listed.sort((a, b) => Number(b.id === claimedId) - Number(a.id === claimedId))
  const offers = listed.map(async (one, index) => ({
    ...installationOf(one),
    claimed: one.id === claimedId,
    refusal: index < MAX_CHECKED ? await refusalOf(token, user, one) : ('limit' as const),
  }))
  return { githubLogin: user.login, offers: await Promise.all(offers) }
}

/** The same for one of them, as it is now. */
export async function readOffer(token: string, installationId: number): Promise<Offer> {
  const { user, listed } = await readSeen(token)
  const one = listed.find(({ id }) => id === installationId)
  if (!one) throw new GitHubError("The App isn't installed on this account any more.")
  return { ...installationOf(one), claimed: false, refusal: await refusalOf(token, user, one) }
}

export async function readInstallation(installationId: number): Promise<Installation> {
  return installationOf(await ask(`/app/installations/${installationId}`, vListed, await appToken()))
}

export async function* repoPages(installationId: number): AsyncGenerator<Repo[]> {
  const token = await installationToken(installationId)
  for (let page = 1; page <= MAX_REPO_PAGES; page++) {
    const { repositories } = await ask(`/installation/repositories?per_page=${PAGE_SIZE}&page=${page}`, vRepos, token)
    yield repositories.map((one) => ({
      githubId: one.id,
      fullName: one.full_name,
      private: one.private,
      archived: one.archived,
    }))
    if (repositories.length < PAGE_SIZE) return
  }
}

async function readSeen(token: string): Promise<{ user: User; listed: Listed[] }> {
  const user = await ask('/user', vUser, token)
  const { installations } = await ask(`/user/installations?per_page=${PAGE_SIZE}`, vInstallations, token)
  return { user, listed: installations.filter(({ account }) => account.login) }
}

/** GitHub lists an installation for whoever reaches one of its repositories, which gives no right to the others. */
async function refusalOf(token: string, user: User, { account }: Listed): Promise<Offer['refusal']> {
  if (account.type !== 'Organization') return account.id === user.id ? undefined : 'self'
  try {
    const path = `/user/memberships/orgs/${encodeURIComponent(account.login ?? '')}`
    const { state, role } = await ask(path, vMembership, token)
    return state === 'active' && role === 'admin' ? undefined : 'owner'
  } catch (error) {
    if (error instanceof GitHubError && (error.status === 403 || error.status === 404)) return 'owner'
    throw error
  }
}

function installationOf({ id, account, repository_selection, suspended_at }: Listed): Installation {
  return {
    installationId: id,
    login: account.login ?? '',
    type: account.type === 'Organization' ? 'Organization' : 'User',
    avatarUrl: account.avatar_url,
    repositorySelection: repository_selection,
    suspended: Boolean(suspended_at),
  }
}
