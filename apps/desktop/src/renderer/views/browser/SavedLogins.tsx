/*
 * Shows saved logins in two places: as the channel's list below the start form, and as a line
 * about the set a running browser saves to. Both offer the same controls for duration, name and
 * forgetting, and show them only to members that mayChange accepts. The controls keep their draft
 * and mode locally and send changes through the actions; the new name or status then arrives with
 * the next data.
 */
import { KEEP_CHOICES, MAX_LOGINS_NAME_LENGTH, mayChange } from '@varlo/backend/lib/sharedBrowsers'
import { type FormEvent, useState } from 'react'
import { Button } from '../../components/Button'
import { Chip } from '../../components/Chip'
import { Icon } from '../../components/Icon'
import { Input } from '../../components/Input'
import { Picker } from '../../components/Picker'
import { useToday } from '../../lib/react/useToday'
import type { MemberId } from '../../lib/room/records'
import { FORGET_FACTS, forgottenText, KEEP_LABEL, keptText, loginFacts } from './browserWords'
import type { LoginsActions, SavedLogin, SavedLoginId, SharedBrowser } from './panelData'

/**
 * Picking a duration on existing logins counts from that moment, which the label says. 'forever'
 * has no starting point, so its label stays bare.
 */
const KEEP_ITEMS = KEEP_CHOICES.map((value) => ({
  value,
  label: value === 'forever' ? KEEP_LABEL[value] : `${KEEP_LABEL[value]} from now`,
}))

interface Changer {
  me: MemberId
  isAdmin: boolean
  actions: LoginsActions
}

interface SavedLoginsListProps extends Changer {
  channelName: string
  rows: SavedLogin[]
  onStart: (savedLoginId: SavedLoginId) => unknown
}

export function SavedLoginsList({ channelName, rows, me, isAdmin, actions, onStart }: SavedLoginsListProps) {
  // Has to stay above the early return: hooks must run in the same order on each render, and the
  // rows can go from none to some while this is mounted.
  useToday()
  if (rows.length === 0) return null
  const title = `Saved logins in #${channelName}`
  // Forgotten sets stay visible under their own heading, without any controls.
  const kept = rows.filter(({ status }) => status === 'kept')
  const forgotten = rows.filter(({ status }) => status === 'forgotten')
  // A set in use shows a chip where the start button would be, so it can't be started a second
  // time from here. Its controls don't depend on that.
  return (
    <section className="browser-logins" aria-label={title}>
      <h4>{title}</h4>
      {kept.map((row) => (
        <div key={row.savedLoginId} className="browser-login">
          <div className="browser-row">
            <Icon name="user" className="hush" />
            <b className="grow cut">{row.name}</b>
            {row.inUse ? (
              <Chip>In use</Chip>
            ) : (
              <Button small icon="browser" onClick={() => onStart(row.savedLoginId)}>
                Start with these
              </Button>
            )}
          </div>
          <p className="help">{loginFacts(row)}</p>
          {mayChange(row, me, isAdmin) && <SavedLoginControls row={row} actions={actions} />}
        </div>
      ))}
      {forgotten.length > 0 && <h4>Forgotten</h4>}
      {forgotten.map((row) => (
        <p key={row.savedLoginId} className="browser-row hush">
          <Icon name="trash" />
          <span className="cut">{row.name}</span>
          <span className="small">{forgottenText(row)}</span>
        </p>
      ))}
      <p className="help">{FORGET_FACTS}</p>
    </section>
  )
}

interface LiveLoginsProps extends Changer {
  savedLogin: SharedBrowser['savedLogin']
  /** The same logins in the channel's list, which knows who saved them. */
  row: SavedLogin | undefined
}

export function LiveLogins({ savedLogin, row, me, isAdmin, actions }: LiveLoginsProps) {
  useToday()
  // Checked first, because the text further down promises that logins will be saved, which no
  // longer holds for a forgotten set.
  if (savedLogin?.status === 'forgotten') {
    return (
      <p className="browser-row small" data-warns>
        <Icon name="alert" />"{savedLogin.name}" was forgotten. This session continues, but logins won't be reused.
      </p>
    )
  }
  // Controls need both objects: the row answers who may change the logins, while savedLogin
  // supplies the id and name. Until the channel's list has the row, no controls show.
  return (
    <div className="browser-row small" data-wraps>
      <p className="browser-row hush">
        <Icon name="user" />
        {savedLogin ? (
          <span>
            Saving logins to <b>{savedLogin.name}</b> when it ends. {keptText(savedLogin)}.
          </span>
        ) : (
          "Temporary session. Sign-ins aren't saved."
        )}
      </p>
      {savedLogin && row && mayChange(row, me, isAdmin) && <SavedLoginControls row={savedLogin} actions={actions} />}
    </div>
  )
}

/**
 * Works as one small state machine: idle shows the actions, and rename and forget each replace
 * them with a form or a question that leads back to idle. Just the id and name are required, so
 * both a list row and a running browser's savedLogin fit.
 */
function SavedLoginControls({
  row,
  actions,
}: {
  row: Pick<SavedLogin, 'savedLoginId' | 'name'>
  actions: LoginsActions
}) {
  const { savedLoginId, name } = row
  // A single mode, so renaming and forgetting can't be open together.
  const [mode, setMode] = useState<'idle' | 'rename' | 'forget'>('idle')
  const [edited, setEdited] = useState(name)
  const cancel = (
    <Button small variant="quiet" data-focus-heir onClick={() => setMode('idle')}>
      Cancel
    </Button>
  )

  function beginRename() {
    // The initial state was read once, at mount. Filling the draft again drops an earlier
    // cancelled edit and picks up a name changed since then.
    setEdited(name)
    setMode('rename')
  }

  function rename(event: FormEvent) {
    // Keeps the browser from submitting the form itself, which would reload the page.
    event.preventDefault()
    // A blank or unchanged name closes the form without a call. With the name "staging", typing "
    // staging " trims to the same text and sends nothing.
    if (edited.trim() && edited.trim() !== name) actions.rename(savedLoginId, edited.trim())
    setMode('idle')
  }

  // Returns to idle at once, without waiting for the call to finish.
  function forget() {
    actions.forget(savedLoginId)
    setMode('idle')
  }

  if (mode === 'rename') {
    return (
      <form className="browser-row" onSubmit={rename}>
        <Input
          aria-label={`New name for ${name}`}
          autoFocus
          maxLength={MAX_LOGINS_NAME_LENGTH}
          value={edited}
          onChange={(event) => setEdited(event.target.value)}
        />
        <Button small type="submit">
          Save
        </Button>
        {cancel}
      </form>
    )
  }
  if (mode === 'forget') {
    return (
      <fieldset className="browser-forget" aria-label={`Forget ${name}`}>
        <p className="cut">Forget "{name}"?</p>
        <div className="browser-row">
          <Button small variant="destroy" onClick={forget}>
            Forget
          </Button>
          {cancel}
        </div>
      </fieldset>
    )
  }
  // The picker's value stays undefined so that it acts as a menu: it goes on showing its
  // placeholder, and each pick sends a new duration.
  return (
    <div className="browser-login-acts">
      <Picker
        quiet
        aria-label={`Keep ${name} for`}
        placeholder="Keep for…"
        value={undefined}
        options={KEEP_ITEMS}
        onChange={(keep) => actions.setKeep(savedLoginId, keep)}
      />
      <Button small variant="quiet" data-focus-heir onClick={beginRename}>
        Rename
      </Button>
      <Button small variant="quiet" icon="trash" onClick={() => setMode('forget')}>
        Forget
      </Button>
    </div>
  )
}
