/*
 * Lays out buttons, form fields and access pickers in working order, with local state standing
 * behind them and nothing saved. Controls stacks the three groups, and their values live in the
 * group that shows them, so a change in one group leaves the others alone. SampleFields is
 * exported because the sample dialog in Overlays fills itself with the same form. Each mounted
 * copy starts again from the initial values.
 */
import { useState } from 'react'
import { Button } from '../components/Button'
import { Checkbox } from '../components/Checkbox'
import { Choice } from '../components/Choice'
import { Cmd } from '../components/Cmd'
import { Combobox } from '../components/Combobox'
import { CopyButton } from '../components/Copy'
import { Field, Fields } from '../components/Field'
import { Fold } from '../components/Fold'
import { IconButton } from '../components/IconButton'
import { Input, TextArea } from '../components/Input'
import { OnOff } from '../components/OnOff'
import { OptionList } from '../components/OptionList'
import { NONE, Picker } from '../components/Picker'
import { PickOne, PickOneItem } from '../components/PickOne'
import { ACCESS_META } from '../lib/words/format'
import { LineUp, Piece } from './Piece'

/**
 * Shown by Cmd and copied by CopyButton, so what is read and what lands on the clipboard stay the
 * same.
 */
const COMMAND = 'varlo-bridge pair --url'
const REPOS = ['tidewater/ferry-app', 'tidewater/harbour-board', 'tidewater/tide-tables']

const PLACES = [
  { value: 'terminal', label: 'In a shared terminal' },
  { value: 'thread', label: 'As a thread' },
]

/**
 * NONE is a real option value here, so "no profile" can be picked and shown like the others. The
 * expired entry is there to show a disabled option.
 */
const PROFILES = [
  { value: NONE, label: 'Machine default' },
  { value: 'work', label: 'Work logins', icon: 'lock' },
  { value: 'old', label: 'Old logins (expired)', icon: 'lock', disabled: true },
] as const

const MACHINES = [
  { value: 'maya', icon: 'machine', label: 'maya-mbp', note: 'Yours', help: 'Your machine with up to Take control' },
  { value: 'pier', icon: 'machine', label: 'pier-cloud', note: '4 of 4 slots free', help: 'Team machine' },
] as const

export function Controls() {
  return (
    <>
      <Buttons />
      <Piece title="Fields">
        <SampleFields />
      </Piece>
      <AccessLevels />
    </>
  )
}

/**
 * The send button's handler returns a promise that resolves after 2000 ms, which leaves time to
 * see the pending text. The People button starts pressed and flips on each click.
 */
function Buttons() {
  const [isPressed, setPressed] = useState(true)
  return (
    <Piece title="Buttons">
      <LineUp>
        <Button variant="primary">Allow</Button>
        <Button>Deny</Button>
        <Button variant="quiet">Dismiss</Button>
        <Button variant="danger">Unlink this machine</Button>
        <Button variant="destroy">Unlink</Button>
        <Button disabled>Send</Button>
        <Button small>Settle all</Button>
      </LineUp>
      <LineUp>
        <Button icon="send" pendingText="Sending" onClick={() => new Promise((done) => setTimeout(done, 2000))}>
          Takes a while
        </Button>
        <IconButton icon="pushpin" label="Pin" hint="Pin to the channel" />
        <IconButton icon="people" label="People" pressed={isPressed} onClick={() => setPressed(!isPressed)} />
        <IconButton icon="plus" label="Add an agent" small />
        <Cmd>{COMMAND}</Cmd>
        <CopyButton text={COMMAND} />
      </LineUp>
    </Piece>
  )
}

/**
 * The chosen values are held here and passed back down with their setters. The title, details and
 * e-mail inputs get no value from this state, so what is typed there stays in the inputs. The
 * e-mail error is fixed text and doesn't react to typing.
 */
export function SampleFields() {
  const [place, setPlace] = useState('terminal')
  const [profile, setProfile] = useState<string>(NONE)
  const [machine, setMachine] = useState<string>('maya')
  const [isOn, setOn] = useState(true)
  const [isPrivate, setPrivate] = useState(true)
  return (
    <Fields>
      <Field label="Title">
        <Input placeholder="What needs doing?" />
      </Field>
      <Field label="Details" help="What done looks like.">
        <TextArea rows={2} />
      </Field>
      <Field label="E-mail" error="That isn't an e-mail address.">
        <Input defaultValue="maya@" />
      </Field>
      <RepoField />
      <Field label="Where it runs">
        <Choice value={place} options={PLACES} onChange={setPlace} />
      </Field>
      <Field label="Machine">
        <OptionList
          value={machine}
          options={MACHINES}
          onChange={setMachine}
          footer={
            <Fold label="1 can't take a run now">
              <p className="help samples-folded">ana-laptop is offline.</p>
            </Fold>
          }
        />
      </Field>
      <Field label="Logins">
        <Picker value={profile} options={PROFILES} onChange={setProfile} />
      </Field>
      <Field label="Sounds">
        <OnOff on={isOn} onChange={setOn} />
      </Field>
      <Checkbox checked={isPrivate} onChange={setPrivate} help="Only the people you add can see it.">
        Private
      </Checkbox>
    </Fields>
  )
}

/**
 * Typing narrows the list and picking moves a repo out of it into the help line, joined by commas.
 */
function RepoField() {
  const [text, setText] = useState('')
  const [picked, setPicked] = useState<string[]>([])
  // Matches any part of the name, with case counting: "ferry" leaves tidewater/ferry-app, "tide"
  // leaves all three, and "Tide" leaves none. Empty text matches everything, so the list then
  // holds whatever isn't picked yet. Leaving out picked repos keeps duplicates out of the list of
  // picks.
  const matches = REPOS.filter((repo) => repo.includes(text) && !picked.includes(repo))
  return (
    <Field label="Repos" help={picked.join(', ')}>
      <Combobox
        text={text}
        onTextChange={setText}
        options={matches.map((repo) => ({ value: repo, label: repo, icon: 'repo' }))}
        onPick={(repo) => setPicked([...picked, repo])}
        listLabel="Repos"
        placeholder="owner/name"
        empty="No repo matches."
      />
    </Field>
  )
}

/**
 * Both pickers read and set the same access value, so a pick in the horizontal one moves the
 * vertical one too.
 */
function AccessLevels() {
  const [access, setAccess] = useState('drive')
  // Built once per render and placed in both pickers. The const assertion keeps the levels as
  // literals, which lets them index ACCESS_META. Only "open" is disabled, and it alone gets a hint
  // that gives the reason.
  const items = (
    [
      ['watch', 'eye'],
      ['suggest', 'suggest'],
      ['drive', 'wheel'],
      ['open', 'open'],
    ] as const
  ).map(([level, icon]) => (
    <PickOneItem
      key={level}
      value={level}
      icon={icon}
      help={ACCESS_META[level].description}
      disabled={level === 'open'}
      hint={level === 'open' ? 'This machine allows at most Ask for control.' : undefined}
    >
      {ACCESS_META[level].label}
    </PickOneItem>
  ))
  return (
    <Piece title="Choices that save at once">
      <PickOne aria-label="Teammates can" value={access} onPick={setAccess}>
        {items}
      </PickOne>
      <PickOne aria-label="Most open access" orientation="vertical" value={access} onPick={setAccess}>
        {items}
      </PickOne>
    </Piece>
  )
}
