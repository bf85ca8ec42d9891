import {
  type PaginatedQueryItem,
  type PaginatedQueryReference,
  type RequestForQueries,
  type UsePaginatedQueryResult,
  usePaginatedQuery,
  useQueries,
  useQuery,
} from 'convex/react'
import { type FunctionArgs, type FunctionReference, type FunctionReturnType, getFunctionName } from 'convex/server'
import { useMemo } from 'react'
import type { TeamArgs } from './teamArgs'
import { useTeamId } from './teamSession'

type AnyQuery = FunctionReference<'query'>

/** A live query of the open team: nothing while it loads. A failure is thrown to the nearest boundary. */
export function useZozuQuery<Query extends AnyQuery>(
  query: Query,
  args: TeamArgs<Query> | 'skip',
): FunctionReturnType<Query> | undefined {
  const teamId = useTeamId()
  return useQuery<AnyQuery>(query, args === 'skip' ? args : { teamId, ...args })
}

/** One such query for each set of arguments, which must all differ. */
export function useZozuQueries<Query extends AnyQuery>(
  query: Query,
  argsList: TeamArgs<Query>[],
): (FunctionReturnType<Query> | undefined)[] {
  const answers = useAnswers(query, argsList)
  for (const answer of answers) if (answer instanceof Error) throw answer
  return answers
}

/** The same for what a screen can do without, and for all that stands outside a boundary: a failure gives `failed`. */
export function useSoftZozuQuery<Query extends AnyQuery, Failed = undefined>(
  query: Query,
  args: TeamArgs<Query> | 'skip',
  failed?: Failed,
): FunctionReturnType<Query> | Failed | undefined {
  return useSoftZozuQueries(query, args === 'skip' ? [] : [args], failed)[0]
}

/** One soft query for each set of arguments, which must all differ. */
export function useSoftZozuQueries<Query extends AnyQuery, Failed = undefined>(
  query: Query,
  argsList: TeamArgs<Query>[],
  failed?: Failed,
): (FunctionReturnType<Query> | Failed | undefined)[] {
  const answers = useAnswers(query, argsList)
  return useMemo(() => answers.map((answer) => (answer instanceof Error ? failed : answer)), [answers, failed])
}

/** A paginated query of the open team, whose pages all stay live. A failure is thrown to the nearest boundary. */
export function useZozuPaginatedQuery<Query extends PaginatedQueryReference>(
  query: Query,
  args: Omit<TeamArgs<Query>, 'paginationOpts'> | 'skip',
  options: { initialNumItems: number },
): UsePaginatedQueryResult<PaginatedQueryItem<Query>> {
  const teamId = useTeamId()
  return usePaginatedQuery<PaginatedQueryReference>(query, args === 'skip' ? args : { teamId, ...args }, options)
}

/** A live query of the person's own, which takes no team: nothing while it loads, null when it fails. */
export function useSoftAccountQuery<Query extends AnyQuery>(
  query: Query,
  args: FunctionArgs<Query> | 'skip',
): FunctionReturnType<Query> | null | undefined {
  const [result] = Object.values(useQueries(useSteadyRequests(query, args === 'skip' ? [] : [args])))
  return result instanceof Error ? null : result
}

function useAnswers(query: AnyQuery, argsList: object[]) {
  const teamId = useTeamId()
  const requests = useSteadyRequests(
    query,
    argsList.map((args) => ({ teamId, ...args })),
  )
  const results = useQueries(requests)
  return useMemo(() => Object.keys(requests).map((key) => results[key]), [requests, results])
}

function useSteadyRequests(query: AnyQuery, argsList: FunctionArgs<AnyQuery>[]): RequestForQueries {
  // biome-ignore lint/correctness/useExhaustiveDependencies: both are new objects at every drawing; only their texts tell a change
  return useMemo(
    // By their arguments, so that one more in a list leaves the others subscribed.
    () => Object.fromEntries(argsList.map((args) => [JSON.stringify(args), { query, args }])),
    [getFunctionName(query), JSON.stringify(argsList)],
  )
}
