export { errorMessage } from '../room/errorMessage'
export { useToast } from '../signals/toaster'
export { type Act, useAccountAct, useAct, useActOnce, useZozuMutation } from './actions'
export {
  useSoftAccountQuery,
  useSoftZozuQueries,
  useSoftZozuQuery,
  useZozuPaginatedQuery,
  useZozuQueries,
  useZozuQuery,
} from './queries'
export type { TeamArgs } from './teamArgs'
export { SessionProvider, type TeamSession, useSession } from './teamSession'
