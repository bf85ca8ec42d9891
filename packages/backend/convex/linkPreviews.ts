'use node'

import { v } from 'convex/values'
import { internal } from './_generated/api'
import { type ActionCtx, internalAction } from './_generated/server'
import type { Preview } from './model/messages/tables'
import { readPage } from './model/previews/reading'

export const read = internalAction({
  args: { messageId: v.id('messages'), urls: v.array(v.string()) },
  handler: async (ctx, { messageId, urls }): Promise<void> => {
    const previews = (await Promise.all(urls.map((url) => previewOf(ctx, url)))).flat()
    if (previews.length > 0) await ctx.runMutation(internal.messageJobs.addPreviews, { messageId, previews })
  },
})

async function previewOf(ctx: ActionCtx, url: string): Promise<Preview | []> {
  const page = await readPage(url)
  if (!page) return []
  const { image, ...words } = page
  return { url, ...words, image: image && { storageId: await ctx.storage.store(image), contentType: image.type } }
}
