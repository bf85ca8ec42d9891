import { createHmac } from 'node:crypto'
import { realpathSync } from 'node:fs'

/** A copy of a data folder has the same key and the same addresses, so the folder is proven apart. */
export function proofsFor(ownerKey: string, dataFolder: string) {
  const folder = realpathSync.native(dataFolder)
  const proofOf = (text: string) => createHmac('sha256', ownerKey).update(`status ${text}`).digest('base64url')
  return (challenge: string) => ({ proof: proofOf(challenge), folderProof: proofOf(`${challenge} ${folder}`) })
}
