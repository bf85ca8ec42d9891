import type { Artifact } from '../../../lib/room/records'
import { CodeBlock } from '../../Cmd'
import { Icon } from '../../Icon'
import { OutsideLink } from '../OutsideLink'
import './agents.css'

const PREVIEW_LINES = 4

/** What an agent made. */
export function AgentResults({ artifacts }: { artifacts: readonly Artifact[] }) {
  return artifacts.map((artifact) => <Result key={artifact.artifactId} {...artifact} />)
}

function Result({ name, text = '', urls, truncated }: Artifact) {
  const lines = text.split('\n').filter((line) => line.trim() !== '')
  return (
    <section className="agent-card">
      <header>
        <Icon name={urls.length > 0 && lines.length === 0 ? 'link' : 'doc'} size={16} className="hush" />
        <b className="grow cut">{name || 'Result'}</b>
        {truncated && <span className="small hush">cut short</span>}
      </header>
      {lines.length > 0 && <CodeBlock>{lines.slice(0, PREVIEW_LINES).join('\n')}</CodeBlock>}
      {[...new Set(urls)].map((url) => (
        <OutsideLink key={url} href={url} className="cut">
          {url.replace(/^https?:\/\//i, '')}
        </OutsideLink>
      ))}
    </section>
  )
}
