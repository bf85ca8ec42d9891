import { api } from '@varlo/backend/api'
import type { Id } from '@varlo/backend/dataModel'
import { uploadType } from '@varlo/protocol/attachmentRules'
import type { Teammate } from './openTeam'

/** Uploads each file under its name, ready for `attachments` of a post. */
export function uploadFiles(member: Teammate, files: Record<string, Buffer>) {
  return Promise.all(
    Object.entries(files).map(async ([name, bytes]) => {
      const { uploadUrl, uploadId } = await member.mutation(api.messages.attachUrl, {})
      const headers = { 'content-type': uploadType({ name, type: '' }) }
      const response = await fetch(uploadUrl, { method: 'POST', headers, body: new Uint8Array(bytes) })
      const { storageId }: { storageId: Id<'_storage'> } = await response.json()
      return { uploadId, storageId, name }
    }),
  )
}
