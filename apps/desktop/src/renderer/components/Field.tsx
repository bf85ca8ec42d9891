import { type ComponentProps, createContext, type ReactNode, use, useId } from 'react'
import { classes } from './classes'
import './Field.css'

/** What names a control that stands in no `Field`. */
export interface Naming {
  id?: string
  'aria-label'?: string
  'aria-labelledby'?: string
  'aria-describedby'?: string
}

interface FieldProps {
  label: ReactNode
  help?: ReactNode
  /** Shown in place of the help. */
  error?: ReactNode
  className?: string
  children: ReactNode
}

const FieldContext = createContext<Naming & { 'aria-invalid'?: true }>({})

/** Lines up the fields inside it: labels on the left, controls on the right. */
export function Fields({ className, ...rest }: ComponentProps<'div'>) {
  return <div {...rest} className={classes('fields', className)} />
}

/** Names and describes the one control inside it. Outside `Fields` the label stands above the control. */
export function Field({ label, help, error, className, children }: FieldProps) {
  const id = useId()
  const naming = {
    id,
    'aria-labelledby': `${id}-label`,
    'aria-describedby': help || error ? `${id}-help` : undefined,
    'aria-invalid': error ? (true as const) : undefined,
  }
  return (
    <div className={classes('field', className)}>
      <label className="label" id={`${id}-label`} htmlFor={id}>
        {label}
      </label>
      <div className="field-control">
        <FieldContext value={naming}>{children}</FieldContext>
        {error ? (
          <p className="small bad" id={`${id}-help`} role="alert">
            {error}
          </p>
        ) : (
          help && (
            <p className="help" id={`${id}-help`}>
              {help}
            </p>
          )
        )}
      </div>
    </div>
  )
}

/** A control's own properties, with the surrounding field's name unless it has one itself. */
export function useFieldNaming<Props extends Naming>(own: Props): Props {
  const field = use(FieldContext)
  return own['aria-label'] || own['aria-labelledby'] ? own : { ...field, ...own }
}
