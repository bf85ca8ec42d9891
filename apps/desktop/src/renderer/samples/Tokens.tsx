/*
 * Shows the theme's colours, its type styles and the icon set, each under its own name. Colours
 * and type come from CSS custom properties, so the swatches follow the theme of the sheet around
 * them, while the icons are listed from PATHS.
 */
import { Icon, type IconName } from '../components/Icon'
import { PATHS } from '../components/iconPaths'
import { Piece } from './Piece'

const COLOURS = [
  'rail ground raised float bubble own line',
  'rim edge text soft muted waiting working',
  'done failed urgent waiting-fill working-fill failed-fill',
].flatMap((line) => line.split(' '))

/**
 * Names of custom properties that must hold a whole font shorthand, not just a size: "title"
 * becomes font: var(--title).
 */
const TYPES = ['big', 'title', 'head', 'read', 'ui', 'small', 'code']

export function Tokens() {
  return (
    <>
      <Piece title="Colour">
        <ul className="samples-swatches">
          {COLOURS.map((name) => (
            <li key={name}>
              <i style={{ background: `var(--${name})` }} />
              {name}
            </li>
          ))}
        </ul>
      </Piece>
      <Piece title="Type">
        <div className="samples-types">
          {TYPES.map((name) => (
            <span key={name} style={{ font: `var(--${name})` }}>
              {name}
            </span>
          ))}
        </div>
      </Piece>
    </>
  )
}

export function Icons() {
  return (
    <Piece title="Icons">
      <ul className="samples-icons">
        {(Object.keys(PATHS) as IconName[]).map((name) => (
          <li key={name} title={name}>
            <Icon name={name} size={16} />
          </li>
        ))}
      </ul>
    </Piece>
  )
}
