import type { TokenStore } from '../../../shared/signIn'

const CLIENT_TOKEN_KEY = '__clerk_client_jwt'

/** The app's origin can hold no cookie of the sign-in service, so its token travels in a header, as for phones. */
export function keepTokensIn(store: TokenStore): void {
  Object.assign(window, {
    async __unstable__onBeforeRequest(request: { url?: URL; headers: Headers; credentials?: RequestCredentials }) {
      request.credentials = 'omit'
      request.url?.searchParams.append('_is_native', '1')
      request.headers.set('authorization', (await store.getItem(CLIENT_TOKEN_KEY)) ?? '')
    },
    async __unstable__onAfterResponse(_request: unknown, response?: Response) {
      const token = response?.headers.get('authorization')
      if (token) await store.setItem(CLIENT_TOKEN_KEY, token)
    },
  })
}
