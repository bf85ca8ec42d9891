import type { AppEvent, WindowEvent } from '../shell/desktopShell'
import { log } from './log'

export function logAppEvent(event: AppEvent): void {
  const { name, ...fields } = event
  if (name === 'will-quit') log.info('app', 'will quit')
  if (name === 'activated') log.info('app', 'activated')
  if (name === 'page-gone') log.error('app', "window's process gone", fields)
  if (name === 'helper-gone') log.warn('app', 'child process gone', fields)
}

export function logWindowEvent({ name, ...fields }: WindowEvent): void {
  log[name === 'unresponsive' || name === 'load failed' ? 'warn' : 'info']('window', name, fields)
}
