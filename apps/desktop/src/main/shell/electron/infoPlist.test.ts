import { expect, it } from 'vitest'
import { withScheme } from './infoPlist'

it("adds our scheme to Electron's own description, once", () => {
  const given = '<plist version="1.0">\n<dict>\n<key>A</key>\n<dict></dict>\n</dict>\n</plist>\n'
  const [before = '', after] = withScheme(given).split(/<key>CFBundleURLTypes<\/key><array><dict>.*<\/dict><\/array>/)
  expect([before + after, withScheme(given)]).toEqual([given, expect.stringContaining('<string>varlo-room</string>')])
  expect(withScheme(withScheme(given))).toBe(withScheme(given))
})
