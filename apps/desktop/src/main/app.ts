/*
 * Builds the objects that live as long as the main process and ties them together with callbacks.
 * The window comes first, because bridge failures, deep links, answered notifications, update
 * states and finished sign-ins all end in a push to it or bring it forward. Building opens and
 * starts neither the window nor the bridge: `AppWindow.start` and `BridgeChild.startBridge` do
 * that later, on the returned object.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { BUILT_IN_ROOM_URL } from '@varlo/protocol/buildSettings'
import { POSTHOG_HOST, POSTHOG_KEY, SITE_ORIGIN } from '../shared/buildSettings'
import { AUTO_RESTART_IDLE_SECONDS } from '../shared/updateSpec'
import { AppWindow } from './appWindow'
import { BridgeChild } from './bridge/bridgeChild'
import { launcherDir } from './bridge/launchers'
import { APP_VERSION, UPDATE_KEYS } from './buildSettings'
import { DeepLinkQueue } from './deepLinkQueue'
import type { Launch } from './launch'
import { log } from './log/log'
import { LoginItem } from './login/loginItem'
import { Banners } from './notifications/banners'
import { QuitGuard } from './quitGuard'
import { MainAnalytics } from './reports/analytics'
import { reportError } from './reports/telemetry'
import { SourcePick } from './screenSources'
import type { DesktopShell } from './shell/desktopShell'
import { RoomSignIn } from './signIn/localSignIn'
import { SignInReturn } from './signIn/signInReturn'
import { SpaceForwards } from './spaces/spaceForwards'
import { readUpdateKeys } from './updates/signature'
import { Updates } from './updates/updates'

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
  updates: Updates
  loginItem: LoginItem
  analytics: MainAnalytics
  spaceForwards: SpaceForwards
  /** Missing in a build that names a hosted room. */
  localSignIn: RoomSignIn | undefined
  signInReturn: SignInReturn
  /**
   * A promise, because the address of a local room has to be asked for first.
   */
  roomUrl(): Promise<string>
}

export function assembleApp(shell: DesktopShell, launch: Launch, dataFolder: string): App {
  const window = new AppWindow(shell, launch)
  // Made in every build, but handed out as `localSignIn` only where no hosted room is named.
  const signIn = new RoomSignIn(dataFolder)
  const bridge = new BridgeChild({
    ...shell.facts,
    script: join(launch.resourcesDir, 'programs', 'varlo-bridge.js'),
    launchers: launcherDir(launch),
    isDevelopment: launch.isDevelopment,
    onFailure: (reason) => window.push('onBridgeFailure', reason),
  })
  const build = {
    isDevelopment: launch.isDevelopment,
    platform: process.platform,
    version: APP_VERSION,
    env: process.env,
  }
  const { command, isInstalled } = shell.facts
  const { chosenDataFolder } = launch
  const loginItem = new LoginItem({
    build,
    dataFolder,
    chosenDataFolder,
    command,
    isInstalled,
    system: shell.loginItem,
  })
  return {
    shell,
    launch,
    dataFolder,
    window,
    deepLinks: new DeepLinkQueue(() => {
      // The push is a bare signal and carries no address. If the window was closed, this opens a
      // new one, whose page can't hear the push yet.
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
      // Tells the caller whether the page got the answer. With a closed window, or a page that is
      // still loading or signing in, it is false: the window still comes forward, but nothing is
      // pushed.
      onAnswer(answer) {
        const isHeard = window.isListening()
        window.bringForward()
        if (isHeard) window.push('onNotification', answer)
        return isHeard
      },
    }),
    sourcePick: new SourcePick(),
    bridge,
    updates: new Updates({
      build,
      updater: shell.updater,
      site: SITE_ORIGIN,
      keys: readUpdateKeys(UPDATE_KEYS),
      // `terminals` is null when the bridge gave no usable count, which differs from 0, where the
      // app runs no bridge or none of its terminals is busy. Idleness is asked last, since the
      // count may have to wait for the bridge and an earlier reading would be older by then.
      async quiet() {
        const terminals = await bridge.bridgeBusyTerminals()
        return { terminals, idle: await shell.idleState(AUTO_RESTART_IDLE_SECONDS) }
      },
      onState: (state) => window.push('onUpdateState', state),
      onAppImageMoved: (path) => loginItem.followAppImage(path),
      reportError,
    }),
    loginItem,
    analytics: new MainAnalytics({ key: POSTHOG_KEY, host: POSTHOG_HOST, file: join(dataFolder, 'analytics.json') }),
    spaceForwards: new SpaceForwards(),
    localSignIn: BUILT_IN_ROOM_URL ? undefined : signIn,
    signInReturn: new SignInReturn({
      openOutside: (address) => shell.openOutside(address),
      onReturn: () => window.bringForward(),
    }),
    // A hosted room's address wins, and the local room is then never asked. Otherwise each call
    // asks again, so no address is kept here.
    roomUrl: async () => BUILT_IN_ROOM_URL ?? (await signIn.room()).url,
  }
}

/** macOS shows the app's own icon. */
function bannerIcon({ resourcesDir }: Launch): string | undefined {
  const file = join(resourcesDir, 'notification.png')
  // Without the file the banner gets no icon, rather than a path that leads nowhere.
  return process.platform !== 'darwin' && existsSync(file) ? file : undefined
}
