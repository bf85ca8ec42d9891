import { useEffect, useState } from 'react'
import { Button } from '../../../components/Button'
import { copyText } from '../../../lib/app/clipboard'
import { desktop } from '../../../lib/app/desktop'
import { callDiagnostics } from '../../../lib/call/currentCall'
import { recentLines } from '../../../lib/reports/log'
import { useToast } from '../../../lib/session'
import { Path } from '../pieces/Command'
import { Setting } from '../pieces/Setting'
import { SettingsPage } from '../pieces/SettingsPage'
import { summary } from './summary'

export function Diagnostics() {
  const { show } = useToast()
  const [logsDir, setLogsDir] = useState<string>()
  const [feedback, setFeedback] = useState('')
  useEffect(() => void readReport().then((report) => setLogsDir(report?.logsDir)), [])

  async function openLogs() {
    const isOpen = await desktop.openLogs?.().catch(() => false)
    setFeedback(isOpen ? 'Opened logs folder.' : "Couldn't open logs folder.")
  }

  async function copy() {
    const isCopied = await diagnosticsText()
      .then(copyText)
      .then(
        () => true,
        () => false,
      )
    const words = isCopied ? 'Diagnostics copied.' : "Couldn't copy diagnostics."
    setFeedback(words)
    show(words, isCopied)
  }

  return (
    <SettingsPage title="Diagnostics">
      <Setting label="Logs" help={!desktop.openLogs && "Logs aren't available in this build."}>
        <p className="help">
          Local app and bridge logs. Never includes messages, terminal output, names, tokens, or secret URLs.
        </p>
        {desktop.openLogs && <Path>{logsDir ?? '\u00a0'}</Path>}
        <div className="settings-buttons">
          <Button icon="folder" disabled={!desktop.openLogs} onClick={openLogs}>
            Open logs folder
          </Button>
          <Button icon="copy" onClick={copy}>
            Copy diagnostics
          </Button>
          <span className="small soft" role="status">
            {feedback}
          </span>
        </div>
        <p className="help">Copies app version, system info, call state, and recent errors.</p>
      </Setting>
    </SettingsPage>
  )
}

async function diagnosticsText(): Promise<string> {
  return summary(await readReport(), callDiagnostics(), recentLines())
}

async function readReport() {
  return (await desktop.diagnostics?.().catch(() => null)) ?? null
}
