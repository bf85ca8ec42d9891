import { APP_ORIGIN, CHROMIUM_ORIGINS, FRAME_SCHEME } from '../../../shared/origins'

const ORIGINS = [
  { ours: APP_ORIGIN, real: CHROMIUM_ORIGINS.app },
  { ours: `${FRAME_SCHEME}://sandbox`, real: CHROMIUM_ORIGINS.sandbox },
  { ours: `${FRAME_SCHEME}://browser`, real: CHROMIUM_ORIGINS.browser },
]

export const REAL_ORIGINS = ORIGINS.map(({ real }) => real)

/** Nothing for an address that isn't one of ours. */
export function ourAddress(realAddress: string): string | undefined {
  const origin = ORIGINS.find(({ real }) => realAddress.startsWith(`${real}/`))
  return origin && origin.ours + realAddress.slice(origin.real.length)
}

export function realAddress(address: string): string {
  const origin = ORIGINS.find(({ ours }) => address === ours || address.startsWith(`${ours}/`))
  return origin ? origin.real + address.slice(origin.ours.length) : address
}

/** In a policy, a bare scheme stands for every origin under it. */
export function realPolicy(policy: string): string {
  return policy.replace(/[^\s;]+/g, (source) => {
    const underScheme = ORIGINS.filter(({ ours }) => ours.startsWith(`${source}//`))
    return underScheme.length > 0 ? underScheme.map(({ real }) => real).join(' ') : realAddress(source)
  })
}
