import { existsSync, mkdirSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'

// Ubuntu's Chromium is a snap, which has a `/tmp` of its own. What opens no browser stays out of the home: a socket's path
// must stay short.
if (existsSync('/snap/bin/chromium')) {
  process.env.TMPDIR = join(homedir(), 'snap/chromium/common')
  mkdirSync(process.env.TMPDIR, { recursive: true })
}
