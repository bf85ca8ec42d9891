import { appendFileSync } from 'node:fs'

export interface Setting {
  /** Where the `electron` program lies. */
  program: string
  /** Our Chromium can't be taught a scheme, so each origin under one goes by another name in the page. */
  origins: Record<string, string>
  platform?: NodeJS.Platform
  isPackaged?: boolean
}

export const SETTING: Setting = JSON.parse(process.env.ELECTRON_STAND_IN ?? '{"program":"","origins":{}}')

/** Notes what no page shows: menus, dialogs, and what the system was asked for. */
export function note(call: string, ...args: unknown[]): void {
  const file = process.env.ELECTRON_STAND_IN_LOG
  if (file) appendFileSync(file, `${JSON.stringify({ type: call, args })}\n`)
}

export function toPage(address: string): string {
  return renamed(address, Object.entries(SETTING.origins))
}

export function fromPage(address: string): string {
  return renamed(
    address,
    Object.entries(SETTING.origins).map(([ours, real]) => [real, ours]),
  )
}

/** A policy names origins, and by a bare scheme all that are under it. */
export function policyToPage(policy: string): string {
  return policy.replace(/[^\s;]+/g, (source) => {
    const under = Object.entries(SETTING.origins).filter(([ours]) => ours.startsWith(`${source}//`))
    return under.length > 0 ? under.map(([, real]) => real).join(' ') : toPage(source)
  })
}

function renamed(address: string, names: [from: string, to: string][]): string {
  const name = names.find(([from]) => address === from || address.startsWith(`${from}/`))
  return name ? name[1] + address.slice(name[0].length) : address
}
