import type { Preferences } from '../../lib/preferences/theme'

const COLOUR_TOKENS = {
  colorBackground: '--raised',
  colorForeground: '--text',
  colorPrimary: '--primary',
  colorPrimaryForeground: '--on-primary',
  colorMuted: '--ground',
  colorMutedForeground: '--muted',
  colorNeutral: '--text',
  colorInput: '--ground',
  colorInputForeground: '--text',
  colorBorder: '--rim',
  colorRing: '--focus',
  colorShadow: '--terminal',
  colorDanger: '--failed',
  colorSuccess: '--done',
  colorWarning: '--waiting',
}

const FONT = 'system-ui, Inter, "Atkinson Hyperlegible Next", sans-serif'

/** The widgets derive their shades from these colours, so they get plain values and not our variables. */
export function clerkAppearance(theme: Preferences['theme']) {
  // The root takes on a new theme only after this drawing, so the values are read from an element of our own.
  const probe = document.createElement('div')
  probe.dataset.theme = theme
  document.body.append(probe)
  const style = getComputedStyle(probe)
  const colours = Object.entries(COLOUR_TOKENS).map(([name, token]) => [name, style.getPropertyValue(token)] as const)
  probe.remove()
  const type = { fontFamily: FONT, fontFamilyButtons: FONT, fontSize: '13px' }
  return { variables: { ...Object.fromEntries(colours), ...type, borderRadius: '7px' } }
}
