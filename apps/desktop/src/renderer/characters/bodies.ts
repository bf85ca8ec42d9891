export interface Body {
  w: number
  h: number
  /** The exponent of the superellipse: 2 is an ellipse, more is squarer. */
  n: number
  /** 1 keeps the top as wide as the base. */
  taper: number
  /** The light tone and the shade tone, as #rrggbb. */
  c1: string
  c2: string
  /** How far the face sits below the centre. */
  faceDy: number
  antenna: 0 | 1
}

const BUILT_IN = {
  vell: { w: 128, h: 116, n: 4.2, taper: 1, c1: '#F7E7CB', c2: '#EBC896', faceDy: -4, antenna: 1 },
  notetaker: { w: 120, h: 112, n: 4.6, taper: 1, c1: '#B5CBA3', c2: '#93AD81', faceDy: -4, antenna: 0 },
  deploy: { w: 86, h: 136, n: 3, taper: 1, c1: '#7E9DEB', c2: '#5878D2', faceDy: -14, antenna: 0 },
  hermes: { w: 142, h: 124, n: 2.3, taper: 0.16, c1: '#F09A85', c2: '#D9725F', faceDy: 14, antenna: 0 },
  scribe: { w: 122, h: 122, n: 2, taper: 1, c1: '#BDA8EA', c2: '#987FD6', faceDy: -4, antenna: 0 },
  chief: { w: 88, h: 142, n: 6, taper: 1, c1: '#F0DDBC', c2: '#D9BE93', faceDy: -18, antenna: 0 },
  watch: { w: 140, h: 108, n: 2.6, taper: 1, c1: '#F6CD6E', c2: '#E2AC43', faceDy: -2, antenna: 0 },
} satisfies Record<string, Body>

/** Shared by all rigs. Each combination of an agent's body and colour is added when it is first shown. */
export const BODIES: Record<string, Body> = { ...BUILT_IN }

export function bodyOf(key: string): Body {
  return (Object.hasOwn(BODIES, key) && BODIES[key]) || BUILT_IN.notetaker
}
