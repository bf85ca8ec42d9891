import { expect, it } from 'vitest'
import { dataFolderName, logsFolder, opensOutside, startPathAllowed, switchValue } from './launchRules'

it.each([
  [['--user-data-dir=/a b'], '/a b'],
  [['--x', '--user-data-dir', 'ben'], 'ben'],
  [['--user-data-dir'], undefined],
])('finds the data folder in %j', (args, value) => {
  expect(switchValue(args, '--user-data-dir')).toBe(value)
})

it.each([
  [true, '1.2.3+7', 'Varlo Roda'],
  [true, '1.2.3-test.4', 'Varlo Roda (test)'],
  [true, '1.2.3-testing', 'Varlo Roda'],
  [false, '1.2.3-test', 'Varlo Roda (development)'],
])('installed: %s, version %s keeps its data in %s', (packaged, version, name) => {
  expect(dataFolderName(packaged, version)).toBe(name)
})

it.each([
  ['darwin', false, '/ana/Library/Logs/Varlo Roda'],
  ['darwin', true, '/data/logs'],
  ['linux', false, '/data/logs'],
])('on %s, separate data: %s, logs go to %s', (platform, separateData, folder) => {
  expect(logsFolder({ platform, separateData, home: '/ana', dataFolder: '/data' })).toBe(folder)
})

it.each([
  ['/gym.html?team=1', false, '/tmp/x', true],
  ['/gym.html', true, '/tmp/x', false],
  ['/gym.html', false, '/tmp', false],
  ['/gym.html', false, '/tmpx/y', false],
  ['/pdf-frame.html', true, '/home/ana', true],
])('start page %s, installed: %s, data in %s is allowed: %s', (startPath, packaged, dataFolder, isAllowed) => {
  expect(startPathAllowed(startPath, { packaged, dataFolder, tempFolder: '/tmp' })).toBe(isAllowed)
})

it.each([
  ['https://example.com', '/index.html', true],
  ['https://example.com', '/gym.html', false],
  ['HTTP://example.com', '/index.html', false],
  ['file:///etc/passwd', '/index.html', false],
])('%s from %s opens outside: %s', (address, startPath, opens) => {
  expect(opensOutside(address, startPath)).toBe(opens)
})
