// The least of each of the service's records that its script and widgets accept.

export const PROVIDER = 'oauth_github'

const OFF = { enabled: false, required: false, used_for_first_factor: false, first_factors: [], verifications: [] }
const UNUSED = ['phone_number', 'username', 'web3_wallet', 'first_name', 'last_name', 'password', 'passkey']

export const ENVIRONMENT = {
  auth_config: { object: 'auth_config', single_session_mode: true },
  display_config: { object: 'display_config', application_name: 'Varlo Roda', instance_environment_type: 'production' },
  user_settings: {
    attributes: {
      ...Object.fromEntries(UNUSED.map((name) => [name, OFF])),
      email_address: { ...OFF, enabled: true, used_for_first_factor: true, first_factors: ['email_code'] },
    },
    social: { [PROVIDER]: { enabled: true, authenticatable: true, strategy: PROVIDER, name: 'GitHub' } },
    sign_up: { mode: 'public', progressive: true, captcha_enabled: false },
  },
}

export function sessionRecord(person: { name: string; email: string }, jwt: string) {
  const address = { object: 'email_address', id: 'idn_1', email_address: person.email, linked_to: [] }
  const lists = { phone_numbers: [], web3_wallets: [], external_accounts: [], passkeys: [] }
  return {
    object: 'session',
    id: 'sess_1',
    status: 'active',
    expire_at: Date.now() + 3_600_000,
    last_active_token: { object: 'token', jwt },
    user: {
      object: 'user',
      id: 'user_1',
      first_name: person.name,
      primary_email_address_id: address.id,
      email_addresses: [address],
      ...lists,
    },
  }
}
