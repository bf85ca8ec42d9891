import { useState } from 'react'
import { Field } from '../../../components/Field'
import { Input } from '../../../components/Input'

interface MachineNameFieldProps {
  value: string
  onChange: (name: string) => void
  placeholder: string
  /** While a request is out. A disabled field would lose the focus. */
  readOnly: boolean
}

export function MachineNameField({ onChange, ...input }: MachineNameFieldProps) {
  const [wasLeftBlank, setLeftBlank] = useState(false)
  return (
    <Field label="Name for the machine" error={wasLeftBlank && 'Enter a name for this machine.'}>
      <Input
        {...input}
        className="mono"
        onBlur={() => setLeftBlank(input.value.trim() === '')}
        onChange={(event) => {
          setLeftBlank(false)
          onChange(event.target.value)
        }}
      />
    </Field>
  )
}
