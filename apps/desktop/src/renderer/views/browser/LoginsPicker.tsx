/*
 * Lets the person starting a browser choose what happens to its sign-ins: drop them, keep them
 * under a new name, or go on with a saved set. It holds no state; the choice lives in the caller,
 * and each edit sends a complete new value through onChange. The kind decides which further fields
 * appear.
 */
import { KEEP_CHOICES, type Keep, MAX_LOGINS_NAME_LENGTH } from '@varlo/backend/lib/sharedBrowsers'
import { Choice } from '../../components/Choice'
import { Field } from '../../components/Field'
import { Input } from '../../components/Input'
import { Picker } from '../../components/Picker'
import { KEEP_LABEL } from './browserWords'
import type { SavedLogin, SavedLoginId } from './panelData'

/**
 * Each kind carries just its own fields. savedLoginId may be undefined when no saved set is free,
 * so the caller has to check it before starting.
 */
export type LoginsChoice =
  | { kind: 'temporary' }
  | { kind: 'keep'; name: string; keep: Keep }
  | { kind: 'saved'; savedLoginId: SavedLoginId | undefined }

const KEEP_OPTIONS = KEEP_CHOICES.map((value) => ({ value, label: KEEP_LABEL[value] }))

interface LoginsPickerProps {
  channelName: string
  saved: SavedLogin[]
  value: LoginsChoice
  onChange: (choice: LoginsChoice) => void
}

export function LoginsPicker({ channelName, saved, value, onChange }: LoginsPickerProps) {
  // Only kept logins can be reused. Those in use stay in the list but are disabled, so people see
  // why they can't pick them.
  const usable = saved.filter(({ status }) => status === 'kept')
  const hasNone = usable.length === 0
  // The values a kind starts with when someone switches to it, so a name typed earlier is gone
  // after switching away and back. For 'saved' the first free set is preselected: with A in use
  // and B free it is B, and with both in use it is undefined. The const assertion keeps each kind
  // a literal type, which LoginsChoice requires.
  const fresh = {
    temporary: { kind: 'temporary' },
    keep: { kind: 'keep', name: '', keep: '7d' },
    saved: { kind: 'saved', savedLoginId: usable.find(({ inUse }) => !inUse)?.savedLoginId },
  } as const
  const keepHelp = `Saves cookies, passwords and history when the browser ends. Anyone in #${channelName} can reuse them.`

  // "Use saved" is disabled when the channel has no kept logins, but stays open when all of them
  // are in use. The name and duration inputs spread the current value, so changing one leaves the
  // other as it was.
  return (
    <>
      <Field label="Logins" help={value.kind === 'temporary' && "Sign-ins aren't saved after this browser ends."}>
        <Choice
          value={value.kind}
          options={[
            { value: 'temporary', label: 'Temporary' },
            { value: 'keep', label: 'Keep logins' },
            {
              value: 'saved',
              label: 'Use saved',
              disabled: hasNone,
              hint: hasNone ? `No saved logins in #${channelName}.` : undefined,
            },
          ]}
          onChange={(kind) => onChange(fresh[kind])}
        />
      </Field>
      {value.kind === 'keep' && (
        <>
          <Field label="Name">
            <Input
              placeholder="staging admin"
              maxLength={MAX_LOGINS_NAME_LENGTH}
              value={value.name}
              onChange={(event) => onChange({ ...value, name: event.target.value })}
            />
          </Field>
          <Field label="Keep for" help={keepHelp}>
            <Choice value={value.keep} options={KEEP_OPTIONS} onChange={(keep) => onChange({ ...value, keep })} />
          </Field>
        </>
      )}
      {value.kind === 'saved' && (
        <Field label="Saved logins" help="New sign-ins are saved when the browser ends.">
          <Picker
            value={value.savedLoginId}
            options={usable.map(({ savedLoginId, name, inUse }) => ({
              value: savedLoginId,
              label: inUse ? `${name} (saving…)` : name,
              disabled: inUse,
            }))}
            onChange={(savedLoginId) => onChange({ kind: 'saved', savedLoginId })}
          />
        </Field>
      )}
    </>
  )
}
