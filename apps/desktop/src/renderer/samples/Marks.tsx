/*
 * Draws the small marks that report something: run states, chips, counts, keys, rows and notices.
 * It keeps no state of its own, and its buttons have no handlers. The state icons and the density
 * columns are listed from STATE_META and DENSITIES, so an entry added there appears here without
 * an edit. The density columns set their own data-density, apart from the one chosen for the whole
 * page.
 */
import { Badge, Dot } from '../components/Badge'
import { Button } from '../components/Button'
import { Chip, Tag } from '../components/Chip'
import { Cmd, CodeBlock } from '../components/Cmd'
import { Heading } from '../components/Heading'
import { IconButton } from '../components/IconButton'
import { Key } from '../components/Key'
import { Notice } from '../components/Notice'
import { Row } from '../components/Row'
import { Spinner } from '../components/Spinner'
import { StateChip, StateIcon } from '../components/StateIcon'
import { DENSITIES } from '../lib/preferences/theme'
import { STATE_META, showRun, type TaskState } from '../lib/states'
import { HOUR } from '../lib/words/format'
import { LineUp, Piece } from './Piece'

/**
 * With both times at 0, a clock reading is also the time passed since then. So 728_000 ms stands
 * for 12 minutes and 8 seconds, and 2 * HOUR for two hours, whatever the real time is. The state
 * is left out because each use adds its own.
 */
const RUN = { harness: 'shell', terminalId: 'terminal', startedAt: 0, stateChangedAt: 0 }

/**
 * Object.keys gives plain strings, so the keys of STATE_META are cast back to TaskState before
 * StateIcon can take them. The two StateChips go through showRun instead, which turns a run and a
 * time into what the chip shows.
 */
export function Marks() {
  return (
    <>
      <Piece title="Run states">
        <LineUp>
          {(Object.keys(STATE_META) as TaskState[]).map((state) => (
            <StateIcon key={state} state={state} withLabel />
          ))}
          <StateChip shown={showRun({ ...RUN, state: 'unknown' }, 728_000)} />
          <StateChip shown={showRun({ ...RUN, state: 'working' }, 2 * HOUR, true)} />
          <Spinner />
        </LineUp>
      </Piece>
      <Piece title="Chips, counts and keys">
        <LineUp>
          <Chip icon="wheel">Ask for control</Chip>
          <Chip amber>View, was Take control</Chip>
          <Chip>Kept</Chip>
          <Badge>3</Badge>
          <Badge urgent label="2 mentions">
            @2
          </Badge>
          <Dot label="Needs you" />
          <Tag boxed>Unfiled</Tag>
          <Tag>Agent</Tag>
          <Key>A</Key>
        </LineUp>
      </Piece>
      <Piece title="Rows in the three densities">
        <div className="samples-columns">
          {DENSITIES.map((density) => (
            <div key={density} className="samples-rail" data-density={density}>
              <Row icon="inbox" current end={<Dot />}>
                Inbox
              </Row>
              <Heading actions={<IconButton icon="hash" label="New channel" small />}>Conversations</Heading>
              <Row icon="hash" tone="unread" end={<Badge urgent>@1</Badge>}>
                ferry-app
              </Row>
              <Row icon="lock">release</Row>
            </div>
          ))}
        </div>
      </Piece>
      <Piece title="What matters now">
        <div className="samples-columns">
          <Notice tone="waiting" className="samples-stack">
            <p>
              Wants to run <Cmd>pnpm db:migrate</Cmd>
            </p>
            <LineUp>
              <Button variant="primary">Allow</Button>
              <Button>Deny</Button>
            </LineUp>
          </Notice>
          <Notice tone="failed">
            <b>Exited with code 1.</b> The tide table service refused the key.
          </Notice>
        </div>
        <CodeBlock>{'passes sold    4,812\nrefunds           96'}</CodeBlock>
      </Piece>
    </>
  )
}
