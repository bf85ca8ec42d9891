import { Icon } from './Icon'
import './Spinner.css'

/** Something is on its way, said in words. It shows late, so that a quick answer makes no flicker. */
export function Spinner({ children = 'Loading…' }: { children?: string }) {
  return (
    <p className="spinner" role="status">
      <Icon name="working" />
      {children}
    </p>
  )
}
