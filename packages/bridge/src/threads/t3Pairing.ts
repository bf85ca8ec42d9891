/*
 * Gives the T3 Code adapter the session held in the config passed in, a way to read it afresh from
 * `bridge.json`, and a way to pair anew. A new session passes from `pairWithT3` through `asSaved`
 * into `save`, and is handed back only if it was stored. An error on that path is logged and ends
 * as undefined, so the adapter's `pairAgain` doesn't reject.
 */
import { messageOf } from '@varlo/protocol/messageOf'
import type { T3Options } from '../adapters/t3/options'
import { pairWithT3, T3_DEFAULT_URL, t3Executable } from '../adapters/t3/pairing'
import { number, record, text } from '../adapters/t3/readers'
import type { T3Session } from '../adapters/t3/t3client'
import { type BridgeConfig, loadConfig } from '../config'

type Save = (change: (config: BridgeConfig) => void) => Promise<unknown>

/** The session in `bridge.json`, and how the adapter gets a new one. */
export function savedT3Pairing(home: string, config: BridgeConfig, save: Save): T3Options {
  const loadSession = async () => sessionIn(await loadConfig(home))

  async function pairAgain(): Promise<T3Session | undefined> {
    // Kept from before the pairing, because the stored token may change while `pairWithT3` runs;
    // the save below compares against it.
    const before = await loadSession()
    // Any other address was the person's own choice. And most computers have no T3 Code, which is no failure.
    if ((before?.url ?? T3_DEFAULT_URL) !== T3_DEFAULT_URL || !t3Executable()) return undefined
    const session = asSaved(await pairWithT3())
    let isSaved = false
    await save((saved) => {
      // Unless someone has paired meanwhile.
      isSaved = sessionIn(saved)?.token === before?.token
      if (isSaved) saved.t3 = session
    })
    if (isSaved) console.log(`Paired with T3 Code at ${session.url}${until(session)}.`)
    return isSaved ? session : undefined
  }

  const complain = (error: unknown) => void console.error(`Couldn't pair with T3 Code by itself: ${messageOf(error)}`)
  return { session: sessionIn(config), loadSession, pairAgain: () => pairAgain().catch(complain) }
}

export function asSaved({ url, token, expiresAt }: T3Session): T3Session {
  return { url, token, expiresAt }
}

export function until({ expiresAt }: T3Session): string {
  return expiresAt === undefined ? '' : ` until ${new Date(expiresAt).toLocaleString()}`
}

/**
 * Without a url or a token there is no session at all, so callers never get half of one. A missing
 * `expiresAt` is fine.
 */
function sessionIn({ t3 }: BridgeConfig): T3Session | undefined {
  const { url, token, expiresAt } = record({ url: text, token: text, expiresAt: number })(t3)
  return url && token ? { url, token, expiresAt } : undefined
}
