/*
 * Describes the menu bar as plain data, which a shell can turn into menus and a test can search by
 * `id`. Settings and the website call back into the app, while entries with a `role` leave their
 * action to the shell.
 */
import { APP_NAME } from './buildSettings'
import type { MenuItem } from './shell/desktopShell'

const SEPARATOR: MenuItem = { type: 'separator' }

/** The menu bar of macOS. A build that names no website has no item for it. */
export function appMenuTemplate(actions: { openSettings(): void; openWebsite?: () => void }): MenuItem[] {
  // Without a website the Help menu stays, with an empty submenu.
  const help = actions.openWebsite ? [{ label: `${APP_NAME} website`, click: actions.openWebsite }] : []
  return [
    {
      label: APP_NAME,
      submenu: [
        { role: 'about' },
        SEPARATOR,
        { id: 'settings', label: 'Settings…', accelerator: 'Command+,', click: actions.openSettings },
        SEPARATOR,
        { role: 'services' },
        SEPARATOR,
        { role: 'hide' },
        { role: 'hideOthers' },
        { role: 'unhide' },
        SEPARATOR,
        { role: 'quit' },
      ],
    },
    { role: 'fileMenu' },
    { role: 'editMenu' },
    { role: 'viewMenu' },
    { role: 'windowMenu' },
    { role: 'help', submenu: help },
  ]
}
