import { expect, it } from 'vitest'
import { APP_ID } from '../../buildSettings'
import { asOurApp } from './infoPlist'

it("puts our name and scheme into Electron's own description, once", () => {
  const given = `<plist version="1.0">
<dict>
<key>CFBundleExecutable</key>
<string>Electron</string>
<key>CFBundleIdentifier</key>
<string>com.github.Electron</string>
<key>A</key>
<dict></dict>
</dict>
</plist>
`
  const [before = '', after] = asOurApp(given).split(/<key>CFBundleURLTypes<\/key><array><dict>.*<\/dict><\/array>/)
  expect(before + after).toBe(given.replace('com.github.Electron', APP_ID))
  expect(asOurApp(given)).toContain('<string>varlo-room</string>')
  expect(asOurApp(asOurApp(given))).toBe(asOurApp(given))
})
