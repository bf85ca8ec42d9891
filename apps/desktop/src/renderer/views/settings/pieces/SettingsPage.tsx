import type { ReactNode } from 'react'
import { TitleRow } from '../../../components/TitleRow'

interface SettingsPageProps {
  title: string
  /** The buttons of the title row, the primary last. */
  actions?: ReactNode
  /** What the page is about, in a sentence or two. */
  intro?: ReactNode
  children?: ReactNode
}

export function SettingsPage({ title, actions, intro, children }: SettingsPageProps) {
  return (
    <>
      <TitleRow title={title}>{actions}</TitleRow>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: a page without controls must scroll by keyboard too */}
      <section className="settings-page" aria-label={`${title} page`} tabIndex={0}>
        {intro && <p className="settings-intro">{intro}</p>}
        {children}
      </section>
    </>
  )
}
