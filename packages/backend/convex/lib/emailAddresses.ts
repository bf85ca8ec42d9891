const DOMAIN_LABEL = '[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?'
const EMAIL_ADDRESS = new RegExp(`^[a-z0-9.!#$%&'*+/=?^_\`{|}~-]+@${DOMAIN_LABEL}(?:\\.${DOMAIN_LABEL})*$`, 'i')

/** The rule that HTML has for e-mail inputs, so that a form and the room agree. */
export function isEmailAddress(text: string): boolean {
  return EMAIL_ADDRESS.test(text)
}

export function normalizeEmail(text: string): string {
  return text.trim().toLowerCase()
}

export function maskEmail(email: string): string {
  return `${[...email][0]}…${email.slice(email.lastIndexOf('@'))}`
}
