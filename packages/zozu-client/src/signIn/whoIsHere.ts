import { memberInTeam, nameAndAddress, whichMember, whichPerson } from '../client/people'
import type { Fetch } from '../client/requests'
import { isCliSignInToken, ZozuClient } from '../client/zozuClient'
import type { SavedConfig } from '../config'
import { CliError } from '../errors'
import type { Env } from '../home'

type Kind = 'person' | 'agent'

const ANSWER_MS = 10_000

export function kindOfKey(key: string): Kind {
  return isCliSignInToken(key) ? 'person' : 'agent'
}

/** An agent that is given a person's sign-in goes on in their name and with their rights, and nobody notices. */
export async function refuseOtherKind(around: { env: Env; fetch: Fetch }, saved: SavedConfig, newcomer: Kind) {
  const { VARLO_AGENT_KEY: own } = around.env
  if (newcomer === 'person' && own && kindOfKey(own) === 'agent') {
    refuse(
      "VARLO_AGENT_KEY is set here, so you act with an agent's key and need no other sign-in. A person signs in from a " +
        'shell without it.',
    )
  }
  const key = saved.signIn ?? saved.key
  if (!key || kindOfKey(key) === newcomer) return
  const holder = await nameOf(key, saved, around.fetch).catch(() => (newcomer === 'person' ? 'an agent' : 'a person'))
  refuse(
    newcomer === 'person'
      ? `This computer is signed in as ${holder}. An agent goes on with that key as it is. A person first runs ` +
          "`varlo logout`, and sets VARLO_AGENT_KEY to the agent's key wherever it runs."
      : `This computer is signed in as ${holder}. Set VARLO_AGENT_KEY to the agent's key instead: it comes before that ` +
          'sign-in, and leaves it as it is. `varlo logout` ends it.',
  )
}

async function nameOf(key: string, { url = '' }: SavedConfig, fetch: Fetch): Promise<string> {
  const client = new ZozuClient({ url, key, fetch })
  const signal = AbortSignal.timeout(ANSWER_MS)
  if (kindOfKey(key) === 'agent') return memberInTeam(await whichMember(client, signal))
  return nameAndAddress(await whichPerson(client, signal))
}

function refuse(message: string): never {
  throw new CliError('signed_in', message)
}
