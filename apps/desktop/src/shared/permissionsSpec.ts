export const PERMISSION_KINDS = ['microphone', 'camera', 'screen', 'notifications'] as const
export type PermissionKind = (typeof PERMISSION_KINDS)[number]
export type PermissionStatus = 'granted' | 'denied' | 'not-determined' | 'restricted' | 'unknown'
export type PermissionAction = 'none' | 'ask' | 'switch-on' | 'list' | 'test'
export type SetupStep = 'welcome' | 'devices' | 'permissions' | 'pair' | 'done'

export interface PermissionsState {
  platform: string
  packaged: boolean
  appName: string
  statuses: Record<PermissionKind, PermissionStatus>
}

const PRIVACY_PANE = 'x-apple.systempreferences:com.apple.settings.PrivacySecurity.extension'

export const SETTINGS_PANE: Record<PermissionKind, string> = {
  microphone: `${PRIVACY_PANE}?Privacy_Microphone`,
  camera: `${PRIVACY_PANE}?Privacy_Camera`,
  screen: `${PRIVACY_PANE}?Privacy_ScreenCapture`,
  notifications: 'x-apple.systempreferences:com.apple.Notifications-Settings.extension',
}

export function isPermissionKind(value: unknown): value is PermissionKind {
  return PERMISSION_KINDS.some((kind) => kind === value)
}

export function actionFor(kind: PermissionKind, status: PermissionStatus): PermissionAction {
  if (status === 'granted') return 'none'
  if (kind === 'notifications') return 'test'
  if (kind === 'screen') return 'list'
  if (status === 'restricted') return 'none'
  return status === 'not-determined' ? 'ask' : 'switch-on'
}

export function setupSteps(platform: string, withDevices: boolean): SetupStep[] {
  const steps: SetupStep[] = ['welcome']
  if (withDevices) steps.push('devices')
  if (platform === 'darwin') steps.push('permissions')
  return [...steps, 'pair', 'done']
}
