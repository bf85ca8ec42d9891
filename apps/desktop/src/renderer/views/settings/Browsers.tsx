/*
 * Shows this month's shared browser use and a form for the limits on such browsers. Browsers loads
 * the settings and supplies the save action; BrowserSettingsView holds a draft of the four limits,
 * and the usage figures bypass that draft. Edits from the access choice and the number inputs
 * merge into the draft, and submitting sends the whole draft, not just the changed fields. A
 * change to the saved limits, from this form or elsewhere, restarts the draft from the new values.
 */
import { api } from '@varlo/backend/api'
import type { FunctionReturnType } from 'convex/server'
import { type FormEvent, useState } from 'react'
import { Button } from '../../components/Button'
import { Chip } from '../../components/Chip'
import { Choice } from '../../components/Choice'
import { Cmd } from '../../components/Cmd'
import { Field, Fields } from '../../components/Field'
import { Input } from '../../components/Input'
import { Notice } from '../../components/Notice'
import { sameValue } from '../../lib/react/sameValue'
import { useAct, useSession, useZozuQuery } from '../../lib/session'
import { ACCESS_LEVELS, ACCESS_META } from '../../lib/words/format'
import { setKeyCommand } from '../browser/browserWords'
import { Setting } from './pieces/Setting'
import { SettingsPage } from './pieces/SettingsPage'
import './browsers.css'

const FREE_MINUTES = 10_000
const LEVELS = ACCESS_LEVELS.map((value) => ({ value, label: ACCESS_META[value].label }))
/**
 * Each entry draws one number field. The const assertion keeps the names as literal types, from
 * which Limits is built and by which settings.limits and the draft are indexed. A name added here
 * must also be put into saved below, or the draft lacks its value.
 */
const NUMBERS = [
  { name: 'maxLive', label: 'Live at once', unit: 'browsers', help: 'Blocks new starts once reached.' },
  { name: 'idleMinutes', label: 'Idle timeout', unit: 'minutes', help: 'Ends after this long without input.' },
  { name: 'longestMinutes', label: 'Longest session', unit: 'minutes', help: 'Maximum session duration.' },
] as const

type BrowserSettings = FunctionReturnType<typeof api.browsers.settings>
type Limits = Pick<BrowserSettings, 'mostOpenAccess' | (typeof NUMBERS)[number]['name']>

export function Browsers() {
  const { isAdmin } = useSession()
  const settings = useZozuQuery(api.browsers.settings, {})
  const save = useAct(api.browsers.setSettings, { success: 'Saved' })
  // Until the query has an answer nothing is drawn, so the view can take its first draft from real
  // settings.
  return settings && <BrowserSettingsView settings={settings} isAdmin={isAdmin} onSave={save} />
}

/**
 * Takes everything by props and runs no query or mutation itself, so it can be drawn with any
 * settings. onSave receives the full set of limits.
 */
interface BrowserSettingsViewProps {
  settings: BrowserSettings
  isAdmin: boolean
  onSave: (limits: Limits) => unknown
}

export function BrowserSettingsView({ settings, isAdmin, onSave }: BrowserSettingsViewProps) {
  const { configured, envVar, mostOpenAccess, maxLive, idleMinutes, longestMinutes } = settings
  // A new object on each render, holding just the editable fields. It has to be compared by value,
  // since its identity differs each time, and a change in minutesThisMonth or live doesn't count
  // as a change here.
  const saved = { mostOpenAccess, maxLive, idleMinutes, longestMinutes }
  // from remembers the saved values the draft was started from; edited is what the form shows.
  const [{ from, edited }, setEdit] = useState({ from: saved, edited: saved })
  // Setting state while rendering makes React run this component again before its children, so
  // stale values aren't painted. If maxLive was 3, the draft says 4 and the saved value becomes 5,
  // the draft is dropped and shows 5. Afterwards from equals saved, which ends the repeat; without
  // the comparison it would loop.
  if (!sameValue(from, saved)) setEdit({ from: saved, edited: saved })
  // Keeps from as it was, so typing doesn't look like a new saved state. It builds on the draft of
  // this render, so several fields changed in one event must go in one call.
  const edit = (change: Partial<Limits>) => setEdit({ from, edited: { ...edited, ...change } })
  const hasChanges = !sameValue(edited, saved)

  function submit(event: FormEvent) {
    event.preventDefault()
    // The Save button is marked with aria-disabled, which by itself doesn't stop a form from
    // submitting, and Enter in a field can submit too. This check is what keeps unchanged drafts
    // and non-admins from reaching onSave.
    if (isAdmin && hasChanges) onSave(edited)
  }

  const billing = `Hyperbeam bills per participant-minute after ${FREE_MINUTES.toLocaleString()} free minutes per month. Check Hyperbeam for exact billing.`
  return (
    <SettingsPage
      title="Shared browsers"
      actions={<Chip amber={!configured}>{configured ? 'API key set' : 'Not set up'}</Chip>}
    >
      {!configured && (
        <Notice tone="waiting">
          <p>
            Set <Cmd>{envVar}</Cmd> in Convex to enable shared browsers: <Cmd>{setKeyCommand(envVar)}</Cmd>
          </p>
        </Notice>
      )}
      <Setting label="This month" help={billing}>
        <p className="browsers-line">
          <span>
            <b>{settings.minutesThisMonth.toLocaleString()}</b> browser minutes
          </span>
          <span>
            <b>{settings.live}</b> live now
          </span>
        </p>
      </Setting>
      <form className="browsers-limits" onSubmit={submit}>
        <Fields>
          <Field label="Most open access" help="Lowering this applies to live browsers immediately.">
            <Choice
              value={edited.mostOpenAccess}
              options={LEVELS}
              disabled={!isAdmin}
              onChange={(level) => edit({ mostOpenAccess: level })}
            />
          </Field>
          {NUMBERS.map(({ name, label, unit, help }) => (
            <Field key={name} label={label} help={help}>
              <span className="browsers-line">
                <NumberInput
                  {...settings.limits[name]}
                  value={edited[name]}
                  disabled={!isAdmin}
                  onChange={(value) => edit({ [name]: value })}
                />
                {unit}
              </span>
            </Field>
          ))}
        </Fields>
        <div className="browsers-line">
          {isAdmin && (
            <Button type="submit" variant="primary" icon="check" aria-disabled={!hasChanges || undefined}>
              Save
            </Button>
          )}
          <p className="help">{isAdmin ? 'Applies to new browsers.' : 'Only admins can change this.'}</p>
        </div>
      </form>
    </SettingsPage>
  )
}

interface NumberInputProps {
  value: number
  min: number
  max: number
  disabled: boolean
  onChange: (value: number) => void
}

/** It may stand empty while the person types; the value then stays what it was. */
function NumberInput({ value, onChange, ...rest }: NumberInputProps) {
  // Held apart from the number because value can't express an empty field. With 30 in the field,
  // clearing it shows a blank while the draft still says 30; leaving the field brings 30 back.
  const [isEmpty, setEmpty] = useState(false)
  return (
    <Input
      {...rest}
      type="number"
      step={1}
      value={isEmpty ? '' : value}
      onChange={({ target }) => {
        setEmpty(target.value === '')
        // valueAsNumber is NaN for an empty field, so an empty one is never reported to the
        // parent.
        if (target.value !== '') onChange(target.valueAsNumber)
      }}
      onBlur={() => setEmpty(false)}
    />
  )
}
