import { type ComponentProps, type ReactNode, useId } from 'react'
import { Field } from '../../../components/Field'
import { OnOff } from '../../../components/OnOff'

interface SettingProps {
  label: ReactNode
  /** Quiet words beside the label, such as a count. */
  note?: ReactNode
  /** At the right end of the label's line: a chip or a small button. */
  side?: ReactNode
  /** Stands last. */
  help?: ReactNode
  children?: ReactNode
}

/** A part of a page. For one that is a single control, take a `Field` with the class `setting`. */
export function Setting({ label, note, side, help, children }: SettingProps) {
  const id = useId()
  return (
    <section className="setting" aria-labelledby={id}>
      <header>
        <h2 id={id}>{label}</h2>
        {note && <span className="help">{note}</span>}
        {side && <div className="setting-side">{side}</div>}
      </header>
      {children}
      {help && <p className="help">{help}</p>}
    </section>
  )
}

type SwitchSettingProps = ComponentProps<typeof OnOff> & Omit<SettingProps, 'note' | 'side'>

/** The children follow the help. */
export function SwitchSetting({ label, help, children, ...onOff }: SwitchSettingProps) {
  return (
    <div className="setting">
      <Field label={label} help={help} className="setting">
        <OnOff {...onOff} />
      </Field>
      {children}
    </div>
  )
}
