import type { HostedSignInHelp, LocalSignIn, TokenStore } from '../../shared/signIn'
import type { RoomSignIn } from '../signIn/localSignIn'
import type { SignInReturn } from '../signIn/signInReturn'
import { type Handlers, notAllowed, type Offer } from './gate'

export function localSignInOffer(signIn: RoomSignIn): Offer {
  const requests: Handlers<LocalSignIn> = {
    room: () => signIn.room(),
    now: () => signIn.now(),
    isOurRoom: async (challenge, proof) => signIn.isOurRoom(text(challenge), text(proof)),
    updateProgress: () => signIn.updateProgress(),
    session: () => signIn.session(),
    signIn: (person) => signIn.signIn(person),
    token: () => signIn.token(),
    signOut: () => signIn.signOut(),
  }
  return { requests }
}

const text = (value: unknown) => (typeof value === 'string' ? value : notAllowed())

export function hostedSignInOffer(store: TokenStore, signInReturn: SignInReturn): Offer {
  const requests: Handlers<HostedSignInHelp> = {
    returnAddress: () => signInReturn.returnAddress(),
    openProvider: (address) => signInReturn.open(text(address)),
    getItem: (key) => store.getItem(text(key)),
    setItem: (key, value) => store.setItem(text(key), text(value)),
    removeItem: (key) => store.removeItem(text(key)),
  }
  return { requests }
}
