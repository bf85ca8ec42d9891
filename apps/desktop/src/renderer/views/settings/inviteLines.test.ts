import { expect, it } from 'vitest'
import { formatDay } from '../../lib/words/format'
import { emailLine, emailStatusLine, expiryLine } from './inviteLines'

const at = Date.UTC(2030, 2, 4, 12)

it('says that an invite has expired from the very moment on', () => {
  expect(expiryLine({ expiresAt: at }, at - 1)).toMatchObject({ text: `Expires ${formatDay(at)}`, failed: false })
  expect(expiryLine({ expiresAt: at }, at)).toMatchObject({ text: `Expired ${formatDay(at)}`, failed: true })
})

it.each([
  [undefined, 'No email sent', 'Sending the email'],
  [{ kind: 'reminder', status: 'sent' }, `Reminder sent ${formatDay(at)}`, 'Email sent'],
  [
    { kind: 'invite', status: 'failed', error: 'refused' },
    'Email failed: refused',
    "The email didn't go out: refused. Copy the link and send it yourself.",
  ],
  [
    { kind: 'reminder', status: 'skipped' },
    'Reminder not sent: it no longer applied',
    "The email wasn't sent: it no longer applies",
  ],
  [
    { kind: 'reminder', status: 'sending', error: 'busy' },
    'Sending the reminder again after an error: busy',
    'Sending the email again after an error: busy',
  ],
] as const)('a mail that is %j reads "%s" in the list', (mail, inList, inDialog) => {
  const emailState = mail && { ...mail, at }
  expect(emailLine({ emailState, sendEmail: true }).text).toBe(inList)
  expect(emailStatusLine(emailState, true)?.text).toBe(inDialog)
})
