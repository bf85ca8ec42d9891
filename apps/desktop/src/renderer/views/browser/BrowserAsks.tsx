/*
 * Handles what people ask of a shared browser: opening or suggesting a URL, and requests for
 * control. What UrlRow and SuggestedUrls offer depends on isDriver, since the driver acts at once
 * while others suggest and wait. The components keep no copy of requests or suggestions: buttons
 * pass an id to actions, and the lists change when new data comes in.
 */
import type { Access } from '@varlo/protocol'
import { type FormEvent, useState } from 'react'
import { Button } from '../../components/Button'
import { Face } from '../../components/Faces'
import { IconButton } from '../../components/IconButton'
import { Input } from '../../components/Input'
import { ACCESS_META } from '../../lib/words/format'
import type { PanelProps } from './panelData'

interface UrlRowProps {
  isDriver: boolean
  disabled: boolean
  access: Access
  onOpen: (url: string) => unknown
  onSuggest: (url: string) => unknown
}

export function UrlRow({ isDriver, disabled, access, onOpen, onSuggest }: UrlRowProps) {
  const [address, setAddress] = useState('')
  // The driver can use the row at any access level. Everyone else needs more than "watch".
  const canSuggest = isDriver || access !== 'watch'
  // Trimmed once for both the button and submit, so spaces alone count as empty.
  const url = address.trim()
  const ownPlaceholder = isDriver ? 'Enter a URL' : 'Suggest a URL'

  function submit(event: FormEvent) {
    // Without this, the browser would submit the form itself and reload the page.
    event.preventDefault()
    if (!url) return
    if (isDriver) onOpen(url)
    else onSuggest(url)
    // Clears the field right after the call, without waiting for its result, so a failed open
    // doesn't bring the text back.
    setAddress('')
  }

  return (
    <form className="browser-row" onSubmit={submit}>
      <Input
        aria-label={isDriver ? 'Open a URL' : 'Suggest a URL'}
        placeholder={canSuggest ? ownPlaceholder : `View only (${ACCESS_META[access].label})`}
        inputMode="url"
        spellCheck={false}
        disabled={disabled || !canSuggest}
        value={address}
        onChange={(event) => setAddress(event.target.value)}
      />
      <Button type="submit" disabled={disabled || !canSuggest || !url}>
        {isDriver ? 'Open' : 'Suggest'}
      </Button>
    </form>
  )
}

/**
 * Both buttons answer the same request by its id, with true to hand off control and false to
 * refuse.
 */
export function ControlRequests({ data: { wheelRequests }, actions }: PanelProps) {
  // Leaves out the whole list, label included, when nobody is asking.
  if (wheelRequests.length === 0) return null
  return (
    <ul className="browser-asks" aria-label="Control requests">
      {wheelRequests.map(({ requestId, from }) => (
        <li key={requestId} className="browser-row on-amber">
          <Face who={from} size={20} />
          <span className="grow cut">
            <b>{from.name}</b> asks for control
          </span>
          <Button small variant="primary" forGood onClick={() => actions.answerWheelRequest(requestId, true)}>
            Hand off
          </Button>
          <Button small forGood onClick={() => actions.answerWheelRequest(requestId, false)}>
            Not now
          </Button>
        </li>
      ))}
    </ul>
  )
}

/**
 * The driver gets buttons to open or dismiss a suggestion. Others see who made it, or a note that
 * it is waiting if the suggestion is their own, which is told by comparing memberId with me and
 * not by name.
 */
export function SuggestedUrls({ data: { suggestions, me }, actions, isDriver }: PanelProps & { isDriver: boolean }) {
  if (suggestions.length === 0) return null
  return (
    <div>
      <h3 className="label">Suggested</h3>
      <ul className="browser-asks" aria-label="Suggested URLs">
        {suggestions.map(({ suggestionId, url, from }) => (
          <li key={suggestionId} className="browser-row">
            <Face who={from} size={20} />
            <span className="grow cut" title={url}>
              {url}
            </span>
            {isDriver ? (
              <>
                <Button small forGood onClick={() => actions.openSuggestion(suggestionId)}>
                  Open
                </Button>
                <IconButton
                  small
                  icon="close"
                  label={`Dismiss ${url}`}
                  onClick={() => actions.dismissSuggestion(suggestionId)}
                />
              </>
            ) : (
              <span className="help">{from.memberId === me ? 'Waiting for whoever is in control' : from.name}</span>
            )}
          </li>
        ))}
      </ul>
    </div>
  )
}
