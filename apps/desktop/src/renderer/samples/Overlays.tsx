/*
 * Opens menus, popovers, dialogs, a drawer and toasts from a row of buttons. Overlays keeps one
 * shown value for the dialog, the drawer and the question, so opening one of them replaces
 * another. They are mounted while shown and call back to close, which clears that value and
 * discards their local state. Toasts go through useToast, for which Samples puts a ToastProvider
 * around the page.
 */
import { useState } from 'react'
import { Button } from '../components/Button'
import { ConfirmDialog } from '../components/ConfirmDialog'
import { Dialog } from '../components/Dialog'
import { Drawer, DrawerBody } from '../components/Drawer'
import { Empty } from '../components/Empty'
import { Face } from '../components/Faces'
import { Field } from '../components/Field'
import { IconButton } from '../components/IconButton'
import { Input } from '../components/Input'
import { ContextMenu, Menu, MenuChoice, MenuGroup, MenuItem, MenuSeparator } from '../components/Menu'
import { Picker } from '../components/Picker'
import { Popover } from '../components/Popover'
import { TitleRow } from '../components/TitleRow'
import { useToast } from '../lib/signals/toaster'
import { SampleFields } from './Controls'
import { LineUp, Piece } from './Piece'

const LEVELS = [
  { value: 'all', label: 'Every message' },
  { value: 'mentions', label: 'Mentions only' },
]

/**
 * The faces are made once, when the module loads, and the same elements are reused by each drawer
 * that opens.
 */
const OWNERS = ['Maya Lindqvist', 'Wen Li'].map((name) => ({
  value: name,
  label: name,
  lead: <Face who={{ name, kind: 'person' }} />,
}))

export function Overlays() {
  const toast = useToast()
  // Undefined means that none of the three is open.
  const [shown, setShown] = useState<'dialog' | 'question' | 'drawer'>()
  // Held here and not inside a menu, so the choice outlives the menu and is the same in the button
  // menu and the right-click menu.
  const [level, setLevel] = useState('all')
  const close = () => setShown(undefined)
  // Goes to the toast as its action. Nothing is really undone: the click shows a second toast.
  const undo = { label: 'Undo', ms: 6000, onClick: () => toast.show('Back in the Inbox.', true) }

  // One set of entries serves both menus. The danger entry doesn't act by itself but sets shown to
  // "question", which brings up the confirm dialog. Confirming there and closing it do the same
  // thing, since both only call close.
  const items = (
    <>
      <MenuItem icon="copy" onClick={() => toast.show('Copied.', true)}>
        Copy text
      </MenuItem>
      <MenuGroup label="Tell me about">
        <MenuChoice value={level} options={LEVELS} onChange={setLevel} />
      </MenuGroup>
      <MenuSeparator />
      <MenuItem icon="trash" danger hint="Asks first" onClick={() => setShown('question')}>
        Unlink this machine
      </MenuItem>
    </>
  )

  return (
    <>
      <Piece title="What opens above">
        <LineUp>
          <Menu trigger={<IconButton icon="more" label="More actions" hint="More" />}>{items}</Menu>
          <ContextMenu label="Machine" trigger={<Button>Right-click</Button>}>
            {items}
          </ContextMenu>
          <Popover label="New channel" trigger={<Button>Popover</Button>}>
            <Field label="Name">
              <Input icon="hash" />
            </Field>
          </Popover>
          <Button onClick={() => setShown('dialog')}>Dialog</Button>
          <Button onClick={() => setShown('drawer')}>Drawer</Button>
          <Button onClick={() => toast.show('Settled', true, undo)}>Toast</Button>
          <Button onClick={() => toast.show('Bridge is offline.')}>Failure</Button>
        </LineUp>
      </Piece>
      <Piece title="Empty state">
        <Empty action={<Button icon="plus">New task</Button>}>No open tasks in Ferry app.</Empty>
      </Piece>

      {shown === 'dialog' && <SampleDialog onClose={close} />}
      {shown === 'drawer' && <SampleDrawer onClose={close} />}
      {shown === 'question' && (
        <ConfirmDialog title="Unlink this machine?" confirmLabel="Unlink" danger onConfirm={close} onClose={close}>
          Revokes room access to ana-laptop immediately. Re-pair with a new code to reconnect.
        </ConfirmDialog>
      )}
    </>
  )
}

/**
 * Used from the page and from inside the drawer, so it leaves it to onClose to decide what closing
 * means.
 */
function SampleDialog({ onClose }: { onClose: () => void }) {
  const toast = useToast()

  // Runs on the dialog's submit, not on a button click. It reads none of the field values: it
  // shows the toast and asks the parent to close.
  function start() {
    toast.show('Run started.', true)
    onClose()
  }

  // The submit button has no click handler, because its type is what leads to start through the
  // dialog's onSubmit. Cancel calls onClose directly and so skips the toast.
  const footer = (
    <>
      <Button variant="quiet" onClick={onClose}>
        Cancel
      </Button>
      <Button variant="primary" type="submit">
        Start run
      </Button>
    </>
  )
  return (
    <Dialog title="Start a run" wide footer={footer} onSubmit={start} onClose={onClose}>
      <SampleFields />
    </Dialog>
  )
}

/**
 * The run dialog is a child of the drawer with its own flag. Closing the dialog resets isStarting
 * and leaves the drawer open, while closing the drawer unmounts both.
 */
function SampleDrawer({ onClose }: { onClose: () => void }) {
  const [isStarting, setStarting] = useState(false)
  const [owner, setOwner] = useState('Maya Lindqvist')
  return (
    <Drawer label="Task" onClose={onClose}>
      <TitleRow title="Price every vehicle on an island pass" ruled>
        <Button icon="plus" onClick={() => setStarting(true)}>
          Start a run
        </Button>
        <IconButton icon="close" label="Close" onClick={onClose} />
      </TitleRow>
      <DrawerBody>
        <Picker quiet aria-label="Owner" value={owner} options={OWNERS} onChange={setOwner} />
      </DrawerBody>
      {isStarting && <SampleDialog onClose={() => setStarting(false)} />}
    </Drawer>
  )
}
