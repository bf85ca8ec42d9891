import type { Received, SpaceScreenshot } from '@varlo/protocol'
import { cutWhole } from '@varlo/protocol/cutWhole'
import { messageOf, reasonOf } from './spaceHost'
import type { SpaceNeeds, SpaceShare } from './spaceShare'

const ERROR_LENGTH_MAX = 500

type Outcome = { ok: boolean; error?: string; screenshot?: SpaceScreenshot }

export async function runAction(needs: SpaceNeeds, space: SpaceShare, message: Received<'space_action'>) {
  const { spaceId, actionId } = message
  await space.ready
  await needs.outbox.emit({ type: 'space_action_result', spaceId, actionId, ...(await act(needs, space, message)) })
}

async function act(
  { host }: SpaceNeeds,
  space: SpaceShare,
  { from, action }: Received<'space_action'>,
): Promise<Outcome> {
  const endpoint = space.reach()
  if (typeof endpoint === 'string') return { ok: false, error: endpoint }
  if (!space.isDrivenBy(from)) return { ok: false, error: 'not_driver' }
  try {
    return { ok: true, screenshot: await host.act(endpoint, action) }
  } catch (error) {
    const isInvalid = reasonOf(error) === 'invalid_action'
    return { ok: false, error: isInvalid ? 'invalid_action' : cutWhole(messageOf(error), ERROR_LENGTH_MAX) }
  }
}
