import type { FunctionArgs, FunctionReference } from 'convex/server'
import type { TeamId } from '../room/records'

/** A function's arguments as a view writes them: the open team's id is added, unless the view names another. */
export type TeamArgs<Ref extends FunctionReference<'query' | 'mutation'>> = Omit<
  FunctionArgs<Ref>,
  'teamId' | 'acceptsRefusals'
> & { teamId?: TeamId }
