import { mkdir, rename, rm, symlink } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { messageOf } from '@varlo/protocol/messageOf'
import { systemErrorCode } from '@varlo/protocol/node/systemErrorCode'
import type { LinkPlan } from '../../shared/commandsSpec'
import type { UnixDeps } from './cliDeps'
import { lookAt } from './unixStatus'

const APPEARED = 17
const CHANGED = 18
const NO_RIGHTS = ['EACCES', 'EPERM', 'EROFS']

export type Link = LinkPlan & { launcher: string }

/** Whatever needs an administrator is gathered into one prompt. */
export async function linkAll(deps: UnixDeps, links: Link[]): Promise<void> {
  const left: Link[] = []
  for (const link of links) if (link.admin || !(await linkDirect(link))) left.push(link)
  if (left.length === 0) return
  const args = left.flatMap(({ launcher, at, replaces = '' }) => [launcher, at, replaces])
  await deps.osascript(promptScript(left), [promptText(deps.linkDir, left), deps.linkDir, ...args]).catch((error) => {
    throw promptFailure(messageOf(error), left)
  })
}

/** False when the folder needs an administrator. */
async function linkDirect(link: Link): Promise<boolean> {
  try {
    await (link.replaces === undefined ? createLink(link) : replaceLink(link))
    return true
  } catch (error) {
    if (NO_RIGHTS.includes(systemErrorCode(error) ?? '')) return false
    throw error
  }
}

async function createLink({ launcher, at }: Link): Promise<void> {
  await mkdir(dirname(at), { recursive: true })
  await symlink(launcher, at).catch((error) => {
    throw systemErrorCode(error) === 'EEXIST' ? appeared(at) : error
  })
}

async function replaceLink({ launcher, at, replaces }: Link): Promise<void> {
  const place = await lookAt(at)
  if (place.kind !== 'link' || place.text !== replaces) throw changed(at)
  const fresh = join(dirname(at), `.${basename(at)}-${process.pid}-${Date.now()}`)
  await symlink(launcher, fresh)
  await rename(fresh, at).catch(async (error) => {
    await rm(fresh, { force: true })
    throw error
  })
}

/** Its arguments: the prompt's text, the folder, and for each link its launcher, its path and the old link's text. */
function promptScript(links: Link[]): string {
  const argument = (index: number) => `" & quoted form of item ${index} of argv & "`
  const steps = links.map(({ replaces }, index) => {
    const [launcher, at, old] = [3, 4, 5].map((first) => argument(first + 3 * index))
    return replaces === undefined
      ? { check: `if [ -e ${at} ] || [ -L ${at} ]; then exit ${APPEARED}; fi`, make: `/bin/ln -s ${launcher} ${at}` }
      : {
          check: `[ -L ${at} ] && [ \\"$(/usr/bin/readlink ${at})\\" = ${old} ] || exit ${CHANGED}`,
          make: `/bin/ln -sfh ${launcher} ${at}`,
        }
  })
  const making = [`/bin/mkdir -p ${argument(2)}`, ...steps.map(({ make }) => make)].join(' && ')
  const command = [...steps.map(({ check }) => check), making].join('; ')
  return `on run argv\ndo shell script "${command}" with prompt (item 1 of argv) with administrator privileges\nend run`
}

function promptText(folder: string, links: Link[]): string {
  const [only] = links
  if (!only || links.length > 1) {
    const names = links.length === 3 ? 'varlo-bridge, varlo and varlo-mcp' : "Varlo Roda's commands"
    return `Varlo Roda wants to add ${names} to ${folder}.`
  }
  const name = basename(only.at)
  if (only.replaces === undefined) return `Varlo Roda wants to add ${name} to ${folder}.`
  return `Varlo Roda wants to point ${only.at} at its own ${name === 'varlo-bridge' ? 'bridge' : name}.`
}

function promptFailure(message: string, links: Link[]): Error {
  const paths = links.map(({ at }) => at).join(', ')
  if (/-128\b|user cancel/i.test(message)) return new Error('Canceled. No changes made.')
  if (message.includes(`(${APPEARED})`)) return links.length === 1 ? appeared(paths) : changed(paths)
  if (message.includes(`(${CHANGED})`)) return changed(paths)
  return new Error(`Couldn't link ${paths}: ${message.trim().split('\n').at(-1)}`)
}

function appeared(path: string): Error {
  return new Error(`${path} already exists. No changes made.`)
}

function changed(paths: string): Error {
  return new Error(`${paths} changed during install. No changes made.`)
}
