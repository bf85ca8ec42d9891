/*
 * Takes members out of shared browsers when they lose a channel or the right to use browsers.
 * `putOut` does this for one browser: it clears the member's traces, cuts their connections and
 * then settles who drives.
 */
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'
import { mayStillAsk } from '../agents/askers'
import { canRead, getChannel } from '../channels/access'
import { dropWheelRequests } from '../surfaces/control'
import { dropSuggestions } from '../surfaces/suggestions'
import { stopWatching } from '../surfaces/watching'
import { goingBrowserIn, isGoing, openBrowsersOf } from './browsers'
import { setDriver } from './control'
import { stopBrowser } from './lifecycle'
import { cutOff } from './viewers'

export async function putOutOfBrowserIn(ctx: MutationCtx, memberId: Id<'members'>, channelId: Id<'channels'>) {
  const browser = await goingBrowserIn(ctx, channelId)
  if (browser) await putOut(ctx, memberId, browser)
}

export async function putOutOfBrowsers(ctx: MutationCtx, member: Doc<'members'>): Promise<void> {
  // A stopping browser is skipped: its surface is cleared already and its session is on the way
  // out.
  for (const browser of (await openBrowsersOf(ctx, member.teamId)).filter(isGoing))
    await putOut(ctx, member._id, browser)
}

/** With another key that may use browsers, its agent stays in control and connects anew. */
export async function keyLeavesBrowsers(ctx: MutationCtx, agent: Doc<'members'>): Promise<void> {
  const hasAnother = await mayStillAsk(ctx, { memberId: agent._id }, 'browsers.use')
  if (!hasAnother) return putOutOfBrowsers(ctx, agent)
  for (const browser of await openBrowsersOf(ctx, agent.teamId)) await cutOff(ctx, agent._id, browser._id)
}

/** Control goes back to the starter. When they are gone too, nobody could use the browser or hand it on. */
async function putOut(ctx: MutationCtx, memberId: Id<'members'>, browser: Doc<'browsers'>): Promise<void> {
  await stopWatching(ctx, memberId, browser._id)
  await dropWheelRequests(ctx, browser._id, memberId)
  await dropSuggestions(ctx, browser._id, memberId)
  // Someone cut off is due for removal whoever drives, so this needn't wait for the new driver.
  await cutOff(ctx, memberId, browser._id)
  if (browser.driver !== memberId) return
  // When the starter is the one leaving, their access must already be gone by now. Otherwise they
  // would count as there, and control would go straight back to them.
  const isStarterThere =
    (await canRead(ctx, browser.startedBy, await getChannel(ctx, browser.channelId))) &&
    (await mayStillAsk(ctx, { memberId: browser.startedBy }, 'browsers.use'))
  await (isStarterThere
    ? setDriver(ctx, browser, browser.startedBy)
    : stopBrowser(ctx, browser, { endReason: 'ended' }))
}
