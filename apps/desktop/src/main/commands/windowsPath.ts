import { win32 } from 'node:path'
import { isRecord } from '@varlo/protocol/isRecord'
import type { AppCommand, CommandStatus } from '../../shared/commandsSpec'
import { launcherFor, type WindowsDeps } from './cliDeps'
import {
  isAppLauncherDir,
  isFullyQualifiedWindows,
  launcherDirEntries,
  unquoted,
  windowsFolders,
  windowsKey,
  withLauncherFirst,
} from './windowsRules'

const RUNNABLE = ['.com', '.exe', '.bat', '.cmd']

// Unexpanded: writing back an expanded value would freeze the references that it held.
const READ_SCRIPT = String.raw`$ErrorActionPreference = 'Stop'
function Read-Path($root, $name) {
  $key = $root.OpenSubKey($name)
  if ($null -eq $key) { return @{} }
  try {
    if ($key.GetValueNames() -notcontains 'Path') { return @{} }
    return @{ text = [string]$key.GetValue('Path', '', 'DoNotExpandEnvironmentNames'); kind = $key.GetValueKind('Path').ToString() }
  } finally { $key.Close() }
}
$user = Read-Path ([Microsoft.Win32.Registry]::CurrentUser) $env:VARLO_ENV_KEY
$machine = Read-Path ([Microsoft.Win32.Registry]::LocalMachine) 'SYSTEM\CurrentControlSet\Control\Session Manager\Environment'
@{ user = $user.text; userKind = $user.kind; machine = $machine.text; machineKind = $machine.kind } | ConvertTo-Json -Compress`

const WRITE_SCRIPT = `$ErrorActionPreference = 'Stop'
$key = [Microsoft.Win32.Registry]::CurrentUser.CreateSubKey($env:VARLO_ENV_KEY)
try {
  $has = $key.GetValueNames() -contains 'Path'
  $text = [string]$key.GetValue('Path', '', 'DoNotExpandEnvironmentNames')
  $same = ($has -eq ($env:VARLO_PATH_HAD -eq '1')) -and [string]::Equals($text, [string]$env:VARLO_PATH_BEFORE)
  if (-not $same -or ($has -and $key.GetValueKind('Path').ToString() -ne $env:VARLO_PATH_KIND)) {
    throw 'Your PATH changed while the app was reading it. Try again.'
  }
  $key.SetValue('Path', $env:VARLO_PATH_AFTER, [Microsoft.Win32.RegistryValueKind]$env:VARLO_PATH_KIND)
} finally { $key.Close() }
try {
  if (-not ('VarloZozu.Environment' -as [type])) {
    Add-Type -Namespace VarloZozu -Name Environment -MemberDefinition '[DllImport("user32.dll", CharSet = CharSet.Unicode)] public static extern IntPtr SendMessageTimeout(IntPtr window, uint message, UIntPtr first, string second, uint flags, uint timeout, out UIntPtr result);'
  }
  $result = [UIntPtr]::Zero
  [void][VarloZozu.Environment]::SendMessageTimeout([IntPtr]0xFFFF, 0x001A, [UIntPtr]::Zero, 'Environment', 2, 5000, [ref]$result)
} catch {}`

export type WindowsPaths = Record<'user' | 'userKind' | 'machine' | 'machineKind', string | null>

export async function readWindowsPaths({ powershell, envKey }: WindowsDeps): Promise<WindowsPaths> {
  const read: unknown = JSON.parse((await powershell(READ_SCRIPT, { VARLO_ENV_KEY: envKey })).trim())
  const text = (name: string) => (isRecord(read) && typeof read[name] === 'string' ? read[name] : null)
  return { user: text('user'), userKind: text('userKind'), machine: text('machine'), machineKind: text('machineKind') }
}

export function windowsStatus(deps: WindowsDeps, paths: WindowsPaths, name: AppCommand): CommandStatus {
  const launcher = launcherFor(deps, name)
  const system = windowsFolders(paths.machine, paths.machineKind, deps.env)
  const folders = [...system, ...windowsFolders(paths.user, paths.userKind, deps.env)]
  const putFirst = { kind: 'user-path', at: deps.launchers } as const
  for (const [position, folder] of folders.entries()) {
    if (!isFullyQualifiedWindows(folder)) continue
    if (windowsKey(folder) === windowsKey(deps.launchers)) {
      const relativeFirst = !folders.slice(0, position).every(isFullyQualifiedWindows)
      return { launcher, state: 'ours', found: launcher, runs: true, ...(relativeFirst && { relativeFirst }) }
    }
    const found = RUNNABLE.map((extension) => win32.join(folder, name + extension)).find((file) => deps.exists(file))
    if (!found) continue
    const install = position < system.length ? ({ kind: 'none', why: 'shadowed' } as const) : putFirst
    return { launcher, state: isAppLauncherDir(folder) ? 'stale' : 'other', found, runs: true, install }
  }
  return { launcher, state: 'missing', install: putFirst }
}

/** Only ever the person's own PATH. The script refuses when another program has changed it meanwhile. */
export async function windowsInstall(deps: WindowsDeps): Promise<void> {
  const { user, userKind } = await readWindowsPaths(deps)
  const kind = user === null || userKind === null ? 'ExpandString' : userKind
  if (kind !== 'ExpandString' && kind !== 'String') {
    throw new Error(`Your PATH is stored as ${kind}, which the app doesn't change.`)
  }
  const dead = launcherDirEntries(user).filter((entry) => !deps.exists(win32.join(unquoted(entry), 'varlo-bridge.cmd')))
  await deps.powershell(WRITE_SCRIPT, {
    VARLO_ENV_KEY: deps.envKey,
    VARLO_PATH_HAD: user === null ? '0' : '1',
    VARLO_PATH_BEFORE: user ?? '',
    VARLO_PATH_KIND: kind,
    VARLO_PATH_AFTER: withLauncherFirst(user, deps.launchers, new Set(dead.map(windowsKey))),
  })
}
