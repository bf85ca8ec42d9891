/*
 * Puts the sample page together: a title row with page tabs and a density choice, and below it
 * either the crowd or the full sheets. Page and density live in Samples, so the density stays when
 * the page changes. The pages themselves are unmounted on a switch and lose what was typed or
 * picked in them. The ToastProvider wraps everything, because the overlays ask for toasts.
 */
import { useEffect, useState } from 'react'
import { Choice } from '../components/Choice'
import { Tabs } from '../components/Tabs'
import { TitleRow } from '../components/TitleRow'
import { ToastProvider } from '../components/Toasts'
import { Wordmark } from '../components/Wordmark'
import { letMotionRest } from '../lib/motion/rest'
import { DENSITIES, type Density, THEMES, type Theme } from '../lib/preferences/theme'
import { Cast, Crowd } from './Cast'
import { Controls } from './Controls'
import { Marks } from './Marks'
import { Overlays } from './Overlays'
import { Talk } from './Talk'
import { Icons, Tokens } from './Tokens'
import { Work } from './Work'
import './Samples.css'

const PAGES = [
  { value: 'pieces', label: 'Pieces' },
  { value: 'crowd', label: 'Crowd' },
]

/** Every shared piece, in both themes side by side. It needs no room. */
export function Samples() {
  const [page, setPage] = useState('pieces')
  const [density, setDensity] = useState<Density>('compact')
  // Passed as the effect itself, so it runs once after the first render, and whatever function it
  // returns would run on unmount.
  useEffect(letMotionRest, [])
  return (
    <ToastProvider>
      <main className="samples" data-density={density}>
        <TitleRow
          ruled
          title={<Wordmark size={15} />}
          beside={<Tabs aria-label="Samples" value={page} options={PAGES} onChange={setPage} />}
        >
          <Choice
            aria-label="Density"
            value={density}
            options={DENSITIES.map((value) => ({ value, label: value }))}
            onChange={setDensity}
          />
        </TitleRow>
        {page === 'crowd' ? <Crowd /> : <Sheets />}
      </main>
    </ToastProvider>
  )
}

/**
 * Renders the same pieces once per theme, each copy with its own state.
 */
function Sheets() {
  // Menus and dialogs open outside their sheet, so the page takes the theme of the sheet in use.
  const [usedTheme, setUsedTheme] = useState<Theme>('dark')
  // React's onFocus also hears focus on elements inside the section, so tabbing to or clicking a
  // focusable control in a sheet is enough to switch. Until then, the page is dark.
  useEffect(() => document.documentElement.setAttribute('data-theme', usedTheme), [usedTheme])
  return (
    <div className="samples-sheets">
      {THEMES.map((theme) => (
        <section
          key={theme}
          className="samples-sheet"
          aria-label={`The ${theme} theme`}
          data-theme={theme}
          onFocus={() => setUsedTheme(theme)}
        >
          <Tokens />
          <Controls />
          <Marks />
          <Work />
          <Talk />
          <Cast />
          <Overlays />
          <Icons />
        </section>
      ))}
    </div>
  )
}
