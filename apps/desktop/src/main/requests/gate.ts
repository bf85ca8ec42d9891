import type { PageCall } from '../shell/desktopShell'
import type { Surface, Surfaces } from '../shell/surfaces'

/** A handler for each member of `Members`. Its arguments come from the page, so it must check them. */
export type Handlers<Members> = {
  [Name in keyof Members]: Members[Name] extends (...args: never) => infer Answer
    ? (...args: unknown[]) => Answer | Awaited<Answer>
    : never
}

type AnyHandlers = Record<string, (...args: unknown[]) => unknown>

/** One object that the page finds in its global scope. */
export interface Offer extends Pick<Surface, 'constants' | 'pushes'> {
  requests: AnyHandlers
  notes?: AnyHandlers
  /** What a request answers to a stranger. Those not named here fail with "Not allowed". */
  refusals?: Record<string, unknown>
}

export function notAllowed(): never {
  throw new Error('Not allowed')
}

/** The one place that asks who is calling: only the top frame of the app's window is served. */
export class Gate {
  constructor(private readonly offers: Record<string, Offer>) {}

  surfaces(): Surfaces {
    const describe = ({ constants, requests, notes = {}, pushes }: Offer): Surface => {
      return { constants, requests: Object.keys(requests), notes: Object.keys(notes), pushes }
    }
    return Object.fromEntries(Object.entries(this.offers).map(([name, offer]) => [name, describe(offer)]))
  }

  async answer({ channel, args, fromAppWindow }: PageCall): Promise<unknown> {
    const { offer, member } = this.find(channel)
    const handler = own(offer?.requests, member) ?? notAllowed
    if (fromAppWindow) return handler(...args)
    return Object.hasOwn(offer?.refusals ?? {}, member) ? offer?.refusals?.[member] : notAllowed()
  }

  takeNote({ channel, args, fromAppWindow }: PageCall): void {
    const { offer, member } = this.find(channel)
    if (fromAppWindow) own(offer?.notes, member)?.(...args)
  }

  private find(channel: string): { offer: Offer | undefined; member: string } {
    const [name = '', member = ''] = channel.split('.')
    return { offer: own(this.offers, name), member }
  }
}

function own<Value>(record: Record<string, Value> | undefined, name: string): Value | undefined {
  return record && Object.hasOwn(record, name) ? record[name] : undefined
}
