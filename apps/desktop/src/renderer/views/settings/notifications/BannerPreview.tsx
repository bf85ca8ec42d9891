import { type NotifyRequest, notifySpec } from '../../../../shared/notifySpec'
import { VellMascot } from '../../../characters/VellMascot'
import { Cmd } from '../../../components/Cmd'
import { desktop } from '../../../lib/app/desktop'

const TASK = 'Add a calendar export'
const FROM_CODEX = { kind: 'needs', who: 'Codex', runId: 'sample-run' } as const

export const SAMPLES: NotifyRequest[] = [
  { ...FROM_CODEX, id: 'sample-allow', task: TASK, text: 'Wants to run npm install ics', canAllow: true },
  { ...FROM_CODEX, id: 'sample-risky', task: 'Ship the release', text: 'Wants to run npm run deploy', canAllow: false },
  { kind: 'wheel', id: 'sample-wheel', terminal: TASK, machine: 'maya-mbp', terminalId: 'sample-terminal' },
  {
    kind: 'message',
    id: 'sample-message',
    who: 'Maya',
    where: '#general',
    text: 'Can you look at the export before lunch?',
    direct: false,
    reason: 'mention',
    channelId: 'sample-channel',
    messageId: 'sample-message',
  },
]

/** Its words come from the rules by which the main process shows a real one. */
export function BannerPreview({ request }: { request: NotifyRequest }) {
  const { title, subtitle, body, buttons } = notifySpec(request, desktop.platform ?? 'darwin')
  const [before, command] = body.split(/(?<=Wants to run )/)
  return (
    <figure className="notifications-banner" aria-label={`Preview: ${title}`}>
      <VellMascot size={28} state="waiting" label="Varlo Roda" reacts={false} still />
      <div className="grow">
        <p className="help">
          <span className="grow">Varlo Roda</span> now
        </p>
        <b>{title}</b>
        {subtitle && <p>{subtitle}</p>}
        <p className="soft">
          {before}
          {command && <Cmd>{command}</Cmd>}
        </p>
        <p className="notifications-choices">
          {buttons.map(({ text }) => (
            <span key={text}>{text}</span>
          ))}
        </p>
      </div>
    </figure>
  )
}
