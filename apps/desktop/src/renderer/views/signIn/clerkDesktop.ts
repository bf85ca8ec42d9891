import type { HostedSignInHelp } from '../../../shared/signIn'

/**
 * Gives Clerk's desktop provider the object that the package's own preload script would. That script and the package's
 * half in the main process know only Electron, while our main process serves both shells.
 */
export function offerToClerk(help: HostedSignInHelp): void {
  Object.assign(window, {
    __clerk_internal_electron: {
      tokenCache: { getToken: help.getItem, saveToken: help.setItem, clearToken: help.removeItem },
      oauthTransport: {
        getRedirectUrl: help.returnAddress,
        open: async (address: string) => ({ callbackUrl: await help.openProvider(address) }),
      },
    },
  })
}
