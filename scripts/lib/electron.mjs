import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { ROOT, succeeds } from './steps.mjs'

const TELL_WHY = pathToFileURL(join(ROOT, 'scripts/lib/tellWhy.mjs')).href

/** Its package compares what it fetches with its own checksums. After half a minute it draws how far it is. */
export function fetchElectron() {
  console.log('Fetching Electron, which takes a while the first time…')
  const { env } = process
  const options = {
    // Our other packages are for this Node.js. On an Apple chip it may be one for Intel, and Electron would come for Apple's.
    npm_config_arch: process.arch,
    // Where one is set, for npm or for all programs.
    ELECTRON_GET_USE_PROXY: '1',
    HTTPS_PROXY: env.npm_config_https_proxy ?? env.npm_config_proxy,
    ...env,
  }
  const words = ['--import', TELL_WHY, 'node_modules/electron/install.js']
  return succeeds(process.execPath, words, { stdio: ['ignore', 'ignore', 'inherit'], env: options })
}

/**
 * macOS knows an app by its own description, and every clone of Electron has the same one: it would lead our links to any
 * of them. It also shows banners only of a signed app, and a changed description ends the signature. The app runs without
 * either too.
 */
export function nameElectron(program, describe) {
  try {
    const contents = join(program, '../..')
    const file = join(contents, 'Info.plist')
    const given = readFileSync(file, 'utf8')
    const described = describe(given)
    if (described === given) return
    writeFileSync(file, described)
    succeeds('codesign', ['--force', '--deep', '--sign', '-', join(contents, '..')], { stdio: 'ignore' })
  } catch {}
}
