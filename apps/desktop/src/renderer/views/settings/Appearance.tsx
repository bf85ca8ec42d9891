/*
 * Offers the colour theme and the row density as two choices. It keeps no state of its own: each
 * choice shows the value held in prefs and hands the pick straight to the matching setter, so
 * there is no save step.
 */
import { Choice } from '../../components/Choice'
import { Field } from '../../components/Field'
import type { Option } from '../../components/option'
import { TitleRow } from '../../components/TitleRow'
import { DENSITIES, type Preferences, type Theme } from '../../lib/preferences/theme'

const THEME_OPTIONS: Option<Theme>[] = [
  { value: 'dark', label: 'Dark', icon: 'moon' },
  { value: 'light', label: 'Light', icon: 'sun' },
]
/**
 * The label is the value with its first letter raised, so a value 'compact' would read 'Compact'.
 * A density added to DENSITIES appears here without further work.
 */
const DENSITY_OPTIONS = DENSITIES.map((value) => ({ value, label: value.charAt(0).toUpperCase() + value.slice(1) }))

export function Appearance({ prefs }: { prefs: Preferences }) {
  return (
    <>
      <TitleRow title="Appearance" />
      <div className="settings-page">
        <Field label="Theme" className="setting">
          <Choice value={prefs.theme} options={THEME_OPTIONS} onChange={prefs.setTheme} />
        </Field>
        <Field label="Row density" className="setting">
          <Choice value={prefs.density} options={DENSITY_OPTIONS} onChange={prefs.setDensity} />
        </Field>
      </div>
    </>
  )
}
