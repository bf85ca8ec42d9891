/*
 * Offers the form that starts a shared browser, tells how the last one ended, and lists the
 * channel's saved logins. Address, access and logins choice are local state, and submitting turns
 * them into one start call. The list below can start a browser directly with one of its sets,
 * using the same address and access. When the start succeeds, the new browser arrives through the
 * data and the panel replaces this form.
 */
import type { Access } from '@varlo/protocol'
import { type FormEvent, useState } from 'react'
import { Button } from '../../components/Button'
import { Field } from '../../components/Field'
import { Input } from '../../components/Input'
import { Notice } from '../../components/Notice'
import { Tip } from '../../components/Tip'
import { accessLine } from '../../components/work/accessSentences'
import { accessRank } from '../../lib/words/format'
import { AccessSeg } from './AccessSeg'
import { endText } from './browserWords'
import { type LoginsChoice, LoginsPicker } from './LoginsPicker'
import type { PanelProps } from './panelData'
import { SavedLoginsList } from './SavedLogins'

export function StartBrowser({ data, actions }: PanelProps) {
  const { channelName, ended, mostOpenAccess, savedLogins, me, isAdmin } = data
  const [address, setAddress] = useState('')
  const [wanted, setWanted] = useState<Access>('drive')
  const [logins, setLogins] = useState<LoginsChoice>({ kind: 'temporary' })
  // The limit is applied while rendering instead of changing wanted. If the limit is below the
  // wanted level, the limit is used; if it is raised later, the person's own pick takes effect
  // again.
  const access = accessRank(wanted) > accessRank(mostOpenAccess) ? mostOpenAccess : wanted
  // An address of spaces counts as none and becomes undefined. Both ways to start, the form and
  // the saved list, build on this object.
  const start = { url: address.trim() || undefined, access }
  // A name made of spaces is treated as empty, matching the trimmed name that submit sends.
  const lacksName = logins.kind === 'keep' && logins.name.trim() === ''
  // 'saved' without an id happens when all saved sets are in use.
  const isBlocked = lacksName || (logins.kind === 'saved' && !logins.savedLoginId)
  const whyEnded = ended && endText(ended)

  function submit(event: FormEvent) {
    event.preventDefault()
    // The button is marked aria-disabled, not disabled, so a click or Enter in a field still gets
    // here. This check is what holds the start back.
    if (isBlocked) return
    // Spreading false adds nothing, so a temporary session sends just the address and access.
    // Keeping " staging admin " for '7d' adds newSavedLogin with the name "staging admin" and keep
    // '7d'.
    actions.start({
      ...start,
      ...(logins.kind === 'keep' && { newSavedLogin: { name: logins.name.trim(), keep: logins.keep } }),
      ...(logins.kind === 'saved' && { savedLoginId: logins.savedLoginId }),
    })
  }

  // aria-disabled leaves the button reachable, so the tip about the lacking name can still be
  // found. Starting from the list below ignores the logins choice in the form and uses the clicked
  // set, even while the form itself is blocked.
  return (
    <div className="browser-body" data-kind="form">
      <form data-no-focus-heir onSubmit={submit}>
        {whyEnded && (
          <Notice role="status" tone={ended.endReason === 'failed' ? 'failed' : 'plain'}>
            {whyEnded}
          </Notice>
        )}
        <div>
          <h3>Browse together in #{channelName}</h3>
          <p className="soft">Everyone in this channel can watch. You start in control.</p>
        </div>
        <Field label="Open at">
          <Input
            inputMode="url"
            spellCheck={false}
            placeholder="https://"
            value={address}
            onChange={(event) => setAddress(event.target.value)}
          />
        </Field>
        <Field label="Teammates can" help={accessLine(access, 'browser', { me: true })}>
          <AccessSeg value={access} limit={mostOpenAccess} onChange={setWanted} />
        </Field>
        <LoginsPicker channelName={channelName} saved={savedLogins} value={logins} onChange={setLogins} />
        <div className="browser-start">
          <Tip label={lacksName ? 'Enter a name to keep logins.' : undefined}>
            <Button type="submit" variant="primary" icon="browser" aria-disabled={isBlocked || undefined}>
              Start browser
            </Button>
          </Tip>
          <p className="help">
            It ends after {data.idleMinutes} minutes without input, or 5 minutes with nobody watching.
          </p>
        </div>
      </form>
      <SavedLoginsList
        {...{ channelName, me, isAdmin, actions }}
        rows={savedLogins}
        onStart={(savedLoginId) => actions.start({ ...start, savedLoginId })}
      />
    </div>
  )
}
