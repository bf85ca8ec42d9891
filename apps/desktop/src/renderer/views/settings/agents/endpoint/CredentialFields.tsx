import { Choice } from '../../../../components/Choice'
import { Field } from '../../../../components/Field'
import { Input } from '../../../../components/Input'
import { NO_CAPTURE } from '../../../../lib/reports/analytics'

export const EXAMPLE_ADDRESS = 'https://agent.example.com'

const TOKEN_KINDS = [
  { value: 'none', label: 'None' },
  { value: 'bearer', label: 'Bearer token' },
  { value: 'header', label: 'In a header' },
] as const

export interface CredentialDraft {
  kind: (typeof TOKEN_KINDS)[number]['value']
  name: string
  secret: string
}

export const NO_CREDENTIAL: CredentialDraft = { kind: 'none', name: '', secret: '' }

export function credentialArg({ kind, name, secret }: CredentialDraft) {
  if (kind === 'none' || !secret.trim()) return undefined
  return kind === 'bearer' ? { kind, secret } : { kind, name, secret }
}

export function CredentialFields({
  value,
  onChange,
}: {
  value: CredentialDraft
  onChange: (draft: CredentialDraft) => void
}) {
  return (
    <Field
      label="Endpoint token"
      help="Sent to the agent's gateway, not an agent key. Stored encrypted and never shown again."
    >
      <Choice
        aria-label="Token kind"
        value={value.kind}
        options={TOKEN_KINDS}
        onChange={(kind) => onChange({ ...value, kind })}
      />
      {value.kind === 'header' && (
        <Input
          aria-label="Header name"
          placeholder="X-API-Key"
          value={value.name}
          onChange={({ target }) => onChange({ ...value, name: target.value })}
        />
      )}
      {value.kind !== 'none' && (
        <Input
          type="password"
          className={NO_CAPTURE}
          aria-label="Token"
          placeholder="Gateway token"
          value={value.secret}
          onChange={({ target }) => onChange({ ...value, secret: target.value })}
        />
      )}
    </Field>
  )
}
