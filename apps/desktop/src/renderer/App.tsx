import { useEffect } from 'react'
import { ToastProvider } from './components/Toasts'
import { startDeepLinks } from './lib/deepLinks'
import { desktop } from './lib/desktop'
import { usePreferences } from './lib/theme'
import { Start } from './views/start/Start'

export function App() {
  const prefs = usePreferences()
  useEffect(startDeepLinks, [])
  return (
    <ToastProvider>
      <div className="app" data-window-buttons={desktop.platform === 'darwin' || undefined}>
        <Start prefs={prefs} />
      </div>
    </ToastProvider>
  )
}
