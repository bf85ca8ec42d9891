import type { LocalSignIn, TokenStore } from '../../shared/signIn'
import type { RoomSignIn } from '../signIn/localSignIn'
import { type Handlers, notAllowed, type Offer } from './gate'

export function localSignInOffer(signIn: RoomSignIn): Offer {
  const requests: Handlers<LocalSignIn> = {
    room: () => signIn.room(),
    session: () => signIn.session(),
    signIn: (person) => signIn.signIn(person),
    token: () => signIn.token(),
    signOut: () => signIn.signOut(),
  }
  return { requests }
}

export function tokenStoreOffer(store: TokenStore): Offer {
  const text = (value: unknown) => (typeof value === 'string' ? value : notAllowed())
  const requests: Handlers<TokenStore> = {
    getItem: (key) => store.getItem(text(key)),
    setItem: (key, value) => store.setItem(text(key), text(value)),
    removeItem: (key) => store.removeItem(text(key)),
  }
  return { requests }
}
