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
  [false, '1.2.3+7', 'Varlo Roda'],
  [false, '1.2.3-test.4', 'Varlo Roda (test)'],
  [false, '1.2.3-testing', 'Varlo Roda'],
  [true, '1.2.3-test', 'Varlo Roda (development)'],
])('development: %s, version %s keeps its data in %s', (isDevelopment, version, name) => {
  expect(dataFolderName(isDevelopment, version)).toBe(name)
})

it.each([
  ['darwin', false, '/ana/Library/Logs/Varlo Roda'],
  ['darwin', true, '/data/logs'],
  ['linux', false, '/data/logs'],
])('on %s, separate data: %s, logs go to %s', (platform, separateData, folder) => {
  expect(logsFolder({ platform, separateData, home: '/ana', dataFolder: '/data' })).toBe(folder)
})

it.each([
  ['/gym.html?team=1', true, '/tmp/x', true],
  ['/gym.html', false, '/tmp/x', false],
  ['/gym.html', true, '/tmp', false],
  ['/gym.html', true, '/tmpx/y', false],
  ['/pdf-frame.html', false, '/home/ana', true],
])('start page %s, development: %s, data in %s is allowed: %s', (startPath, isDevelopment, dataFolder, isAllowed) => {
  expect(startPathAllowed(startPath, { isDevelopment, dataFolder, tempFolder: '/tmp' })).toBe(isAllowed)
})

it.each([
  ['https://example.com', '/index.html', true],
  ['https://example.com', '/gym.html', false],
  ['HTTP://example.com', '/index.html', false],
  ['file:///etc/passwd', '/index.html', false],
])('%s from %s opens outside: %s', (address, startPath, opens) => {
  expect(opensOutside(address, startPath)).toBe(opens)
})
