import { Toolbar } from '@base-ui/react/toolbar'
import { api } from '@varlo/backend/api'
import { useState } from 'react'
import { copyText } from '../../../lib/app/clipboard'
import { decodeMentions } from '../../../lib/chat'
import { rightsOver } from '../../../lib/chat/authorship'
import { messageLink } from '../../../lib/navigation/deepLinks'
import { useAct, useToast } from '../../../lib/session'
import { useTeamId } from '../../../lib/session/teamSession'
import { IconButton } from '../../IconButton'
import { Menu, MenuItem, MenuSeparator } from '../../Menu'
import { DeleteDialog } from './DeleteDialog'
import { lookUpIn, type RowProps } from './row'

export function MoreMenu(row: RowProps) {
  const { message, reader, names, onMarkUnread } = row
  const { messageId, channelId, body, format } = message
  const teamId = useTeamId()
  const { show } = useToast()
  const deleteMessage = useAct(api.messages.delete)
  const [isAsking, setAsking] = useState(false)

  function copyLink() {
    copyText(messageLink(teamId, channelId, messageId)).then(
      () => show('Link copied.', true),
      () => show("Couldn't copy link."),
    )
  }

  function remove() {
    setAsking(false)
    void deleteMessage({ messageId })
  }

  return (
    <>
      <Menu
        align="end"
        trigger={<Toolbar.Button render={<IconButton icon="more" label="More actions" hint="More" />} />}
      >
        {onMarkUnread && (
          <MenuItem icon="inbox" onClick={() => onMarkUnread(message)}>
            Mark unread from here
          </MenuItem>
        )}
        {format === 'markdown' && body.trim() !== '' && (
          <MenuItem icon="copy" onClick={() => copyText(decodeMentions(body, lookUpIn(names))).catch(() => {})}>
            Copy text
          </MenuItem>
        )}
        <MenuItem icon="link" onClick={copyLink}>
          Copy link to message
        </MenuItem>
        {rightsOver(message, reader).mayDelete && (
          <>
            <MenuSeparator />
            <MenuItem
              icon="trash"
              danger
              hint="Shift-click deletes without asking"
              onClick={(event) => (event.shiftKey ? remove() : setAsking(true))}
            >
              Delete message
            </MenuItem>
          </>
        )}
      </Menu>
      {isAsking && <DeleteDialog {...row} onConfirm={remove} onClose={() => setAsking(false)} />}
    </>
  )
}
