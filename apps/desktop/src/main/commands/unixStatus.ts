import { access, constants, lstat, readlink, realpath, stat } from 'node:fs/promises'
import { dirname, isAbsolute, join, resolve } from 'node:path'
import { systemErrorCode } from '@varlo/protocol/node/systemErrorCode'
import { shQuote } from '@varlo/protocol/quoting'
import type { AppCommand, CommandStatus, InstallPlan } from '../../shared/commandsSpec'
import { launcherFor, type UnixDeps } from './cliDeps'

export type Place = { kind: 'nothing' | 'other' } | { kind: 'link'; text: string; target: string }

export async function unixStatus(deps: UnixDeps, folders: string[], name: AppCommand): Promise<CommandStatus> {
  const launcher = launcherFor(deps, name)
  const at = join(deps.linkDir, name)
  const place = await lookAt(at)
  const stateOf = (target: string) => (isAppLauncher(target, name) ? 'stale' : 'other')

  for (const [position, folder] of folders.entries()) {
    const found = join(folder, name)
    if (!isAbsolute(folder) || !(await isProgram(found))) continue
    const target = await resolved(found)
    if (target !== (await resolved(launcher))) {
      const install = await unixInstall(deps, folders, position, place, name)
      return { launcher, state: stateOf(target), found, target, runs: true, install }
    }
    const relativeFirst = folders.slice(0, position).some((earlier) => !isAbsolute(earlier))
    return { launcher, state: 'ours', found, runs: true, ...(relativeFirst && { relativeFirst }) }
  }

  const install = await unixInstall(deps, folders, folders.length, place, name)
  if (place.kind === 'nothing') return { launcher, state: 'missing', install }
  const there = place.kind === 'link' ? ({ state: stateOf(place.target), target: place.target } as const) : undefined
  return { launcher, state: 'other', found: at, runs: false, install, ...there }
}

/** Of any copy of the app: an older one, one on a disk image, or a mounted AppImage. */
export function isAppLauncher(path: string, name: AppCommand): boolean {
  const installed = new RegExp(
    String.raw`(^|[/\\])Varlo Roda(\.app[/\\]Contents)?[/\\]resources[/\\]bin[/\\]${name}(\.cmd)?$`,
    'i',
  )
  return installed.test(path) || new RegExp(String.raw`/\.mount_Varlo[^/]*/resources/bin/${name}$`).test(path)
}

export async function lookAt(path: string): Promise<Place> {
  try {
    if (!(await lstat(path)).isSymbolicLink()) return { kind: 'other' }
    const text = await readlink(path)
    return { kind: 'link', text, target: resolve(dirname(path), text) }
  } catch (error) {
    return { kind: systemErrorCode(error) === 'ENOENT' ? 'nothing' : 'other' }
  }
}

async function unixInstall(
  deps: UnixDeps,
  folders: string[],
  foundAt: number,
  place: Place,
  name: AppCommand,
): Promise<InstallPlan> {
  if (deps.appImage) return { kind: 'none', why: 'appimage' }
  if (deps.platform === 'linux') {
    return {
      kind: 'none',
      why: 'package',
      manual: `sudo ln -s ${shQuote(launcherFor(deps, name))} /usr/local/bin/${name}`,
    }
  }
  const bare = (folder: string) => folder.replace(/\/+$/, '')
  const position = folders.findIndex((folder) => bare(folder) === bare(deps.linkDir))
  if (position < 0) return { kind: 'none', why: 'folder-not-on-path' }
  if (foundAt < position) return { kind: 'none', why: 'shadowed' }
  const link = { kind: 'link', at: join(deps.linkDir, name), admin: !(await isWritable(deps.linkDir)) } as const
  if (place.kind === 'nothing') return link
  if (place.kind === 'link' && isAppLauncher(place.target, name)) return { ...link, replaces: place.text }
  return { kind: 'none', why: 'occupied' }
}

async function isProgram(path: string): Promise<boolean> {
  try {
    await access(path, constants.X_OK)
    return (await stat(path)).isFile()
  } catch {
    return false
  }
}

/** A folder that isn't there yet is as writable as the nearest one above it. */
async function isWritable(folder: string): Promise<boolean> {
  try {
    await access(folder, constants.W_OK)
    return true
  } catch (error) {
    return systemErrorCode(error) === 'ENOENT' && isWritable(dirname(folder))
  }
}

function resolved(path: string): Promise<string> {
  return realpath(path).catch(() => path)
}
