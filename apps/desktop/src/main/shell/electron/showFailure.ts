import { app, dialog } from 'electron'
import { APP_NAME } from '../../buildSettings'

export function showFailure(sentence: string): void {
  // Before the app is ready, Linux has no dialogs: Electron would only print the sentence once more.
  const canShow = process.platform !== 'linux' || app.isReady()
  // It waits for someone to close it.
  const isWatched = !process.argv.includes('--headless')
  if (canShow && isWatched) dialog.showErrorBox(APP_NAME, sentence)
}
