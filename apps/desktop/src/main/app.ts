import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { BUILT_IN_ROOM_URL } from '@varlo/protocol/buildSettings'
import { AppWindow } from './appWindow'
import { BridgeChild } from './bridge/bridgeChild'
import { launcherDir } from './bridge/launchers'
import { DeepLinkQueue } from './deepLinkQueue'
import type { Launch } from './launch'
import { log } from './log/log'
import { Banners } from './notifications/banners'
import { QuitGuard } from './quitGuard'
import { SourcePick } from './screenSources'
import type { DesktopShell } from './shell/desktopShell'
import { RoomSignIn } from './signIn/localSignIn'
import { SignInReturn } from './signIn/signInReturn'
import { SpaceForwards } from './spaces/spaceForwards'

/** What lives for as long as the main process does. */
export interface App {
  shell: DesktopShell
  launch: Launch
  dataFolder: string
  window: AppWindow
  deepLinks: DeepLinkQueue
  quitGuard: QuitGuard
  banners: Banners
  sourcePick: SourcePick
  bridge: BridgeChild
  spaceForwards: SpaceForwards
  /** Missing in a build that names a hosted room. */
  localSignIn: RoomSignIn | undefined
  signInReturn: SignInReturn
  roomUrl(): Promise<string>
}

export function assembleApp(shell: DesktopShell, launch: Launch, dataFolder: string): App {
  const window = new AppWindow(shell, launch)
  const signIn = new RoomSignIn(dataFolder)
  return {
    shell,
    launch,
    dataFolder,
    window,
    deepLinks: new DeepLinkQueue(() => {
      window.bringForward()
      window.push('onDeepLink')
    }),
    quitGuard: new QuitGuard({ window, quit: () => shell.quit(), log: (...line) => log.info('app', ...line) }),
    banners: new Banners({
      shell,
      platform: process.platform,
      iconFile: bannerIcon(launch),
      isQuiet: launch.isQuiet,
      eventLog: process.env.VARLO_NOTIFY_LOG,
      onAnswer(answer) {
        window.bringForward()
        window.push('onNotification', answer)
      },
    }),
    sourcePick: new SourcePick(),
    bridge: new BridgeChild({
      ...shell.facts,
      script: join(launch.resourcesDir, 'programs', 'varlo-bridge.js'),
      launchers: launcherDir(launch),
      packaged: launch.packaged,
    }),
    spaceForwards: new SpaceForwards(),
    localSignIn: BUILT_IN_ROOM_URL ? undefined : signIn,
    signInReturn: new SignInReturn({
      openOutside: (address) => shell.openOutside(address),
      onReturn: () => window.bringForward(),
    }),
    roomUrl: async () => BUILT_IN_ROOM_URL ?? (await signIn.room()).url,
  }
}

/** macOS shows the app's own icon. */
function bannerIcon({ resourcesDir }: Launch): string | undefined {
  const file = join(resourcesDir, 'notification.png')
  return process.platform !== 'darwin' && existsSync(file) ? file : undefined
}
