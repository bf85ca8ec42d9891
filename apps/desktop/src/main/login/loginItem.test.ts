import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { temporaryFolder } from '@varlo/bridge/testing/temporaryFolder'
import { expect, it } from 'vitest'
import { execArgument, repointedEntry } from './desktopEntries'
import { LoginItem, type LoginItemOptions } from './loginItem'

const image = (version: string, folder = '/my apps') => `${folder}/Varlo-Roda-${version}-linux-x86_64.AppImage`
const menuEntry = (exec: string, version: string) =>
  `[Desktop Entry]\r\nExec=${exec} %U\r\nX-AppImage-Version=${version}\r\n[Desktop Action new]\r\nExec="${image('1.0.0')}" %U\r\n`

function computer() {
  const home = temporaryFolder()
  const env = { XDG_CONFIG_HOME: join(home, 'config'), XDG_DATA_HOME: join(home, 'share') }
  function launch(changes: Partial<LoginItemOptions['build']> = {}, command = ['/opt/varlo'], isInstalled = true) {
    const build = {
      isDevelopment: false,
      platform: 'linux',
      version: '1.0.0',
      ...changes,
      env: { ...env, ...changes.env },
    }
    const item = new LoginItem({ build, dataFolder: home, command, isInstalled, system: undefined })
    item.applyAtLaunch()
    return item
  }
  const ofSecondPerson = (chosenDataFolder: string) =>
    new LoginItem({
      build: { isDevelopment: false, platform: 'linux', version: '1.0.0', env },
      dataFolder: temporaryFolder(),
      chosenDataFolder,
      command: ['/opt/varlo'],
      isInstalled: true,
      system: undefined,
    })
  const [autostart, menu] = [join(env.XDG_CONFIG_HOME, 'autostart'), join(env.XDG_DATA_HOME, 'applications')]
  const files = { autostart: join(autostart, 'varlo-zozu.desktop'), menu: join(menu, 'varlo-zozu.desktop') }
  return { launch, ofSecondPerson, ...files, record: join(home, 'startup.json') }
}

it('turns itself on at the first launch that can, and never again after someone turned it off', () => {
  const { launch, autostart, record } = computer()
  const blocked = dirname(dirname(autostart))
  writeFileSync(blocked, '')
  expect(launch().state()).toEqual({ supported: true, on: false, needsApproval: false })
  rmSync(blocked)
  expect(launch().state().on).toBe(true)
  launch({}, ['/usr/bin/node', '/my clone/main.js'])
  expect(readFileSync(autostart, 'utf8')).toContain('\nExec=/usr/bin/node "/my clone/main.js"\n')

  for (const line of ['Hidden=true', 'X-GNOME-Autostart-enabled = false']) {
    writeFileSync(autostart, `[Desktop Entry]\n${line}\n`)
    expect(launch().state().on).toBe(false)
  }
  expect(launch().set(true).on).toBe(true)
  launch().set(false)
  expect([launch().state().on, existsSync(autostart)]).toEqual([false, false])
  writeFileSync(record, '{"openAtLogin')
  expect(launch().state().on).toBe(false)
})

it('waits for the switch in a clone, and leaves the default to an installed app', () => {
  const clone = ({ launch }: ReturnType<typeof computer>) => launch({}, ['/usr/bin/node', '/clone/main.js'], false)
  const tried = computer()
  expect(clone(tried).state()).toMatchObject({ supported: true, on: false })
  expect(tried.launch().state().on).toBe(true)
  expect(clone(computer()).set(true).on).toBe(true)
})

it("of a second person opens their own app, and leaves the first person's entry alone", () => {
  const { launch, autostart, ofSecondPerson } = computer()
  const first = launch()
  const second = ofSecondPerson('/home/ben data')
  expect(second.state().on).toBe(false)
  expect([second.set(true).on, readdirSync(dirname(autostart)).length]).toEqual([true, 2])
  const own = readdirSync(dirname(autostart)).find((name) => !autostart.endsWith(name)) ?? ''
  expect(readFileSync(join(dirname(autostart), own), 'utf8')).toContain(
    'Exec=/opt/varlo --user-data-dir "/home/ben data"\n',
  )
  expect([second.set(false).on, first.state().on]).toEqual([false, true])
})

it('stays off in a test build, and is not offered where it could not work', () => {
  const { launch, autostart } = computer()
  expect(launch({ version: '1.0.0-test.1' }).state()).toMatchObject({ supported: true, on: false })
  for (const item of [launch({ isDevelopment: true }), launch({ platform: 'freebsd' }), launch({}, ['/a\nExec=b'])]) {
    expect(item.set(true).supported).toBe(false)
  }
  expect(existsSync(autostart)).toBe(false)
})

it('follows the AppImage to its new name, in the menu too', () => {
  const { launch, autostart, menu } = computer()
  mkdirSync(dirname(menu), { recursive: true })
  writeFileSync(menu, menuEntry(`"${image('1.0.0')}"`, '1.0.0'))
  launch({ env: { APPIMAGE: image('1.0.0') } }).followAppImage(image('1.1.0'))
  expect(readFileSync(autostart, 'utf8')).toContain(`\nExec="${image('1.1.0')}"\n`)
  expect(readFileSync(menu, 'utf8')).toBe(menuEntry(`"${image('1.1.0')}"`, '1.1.0'))
})

it.each([`wrapper "${image('1.0.0')}"`, image('1.0.0', '/elsewhere'), `"${image('1.0.0-test.1')}"`])(
  'leaves a menu entry that runs %s alone',
  (exec) => expect(repointedEntry(menuEntry(exec, '1.0.0'), image('1.1.0'))).toBe(menuEntry(exec, '1.0.0')),
)

it('writes a path so that a desktop runs nothing else', () => {
  expect(execArgument('/a/$(b) 5%"')).toBe(String.raw`"/a/\\$(b) 5%%\\""`)
})
