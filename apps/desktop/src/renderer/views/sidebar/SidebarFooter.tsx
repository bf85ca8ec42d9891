import { IconButton } from '../../components/IconButton'
import { useSignIn } from '../../lib/signIn/signIn'

interface SidebarFooterProps {
  name: string | undefined
  inSettings: boolean
  onSettings: () => void
}

export function SidebarFooter({ name, inSettings, onSettings }: SidebarFooterProps) {
  const { AccountButton } = useSignIn()
  return (
    <footer className="sidebar-footer">
      <AccountButton />
      <span className="grow cut">{name}</span>
      <IconButton icon="gear" label="Settings" hintSide="top" pressed={inSettings} onClick={onSettings} />
    </footer>
  )
}
