/** The bodies that an agent can have. Each tool bears the id of the body that carries it by default. */
export const BODY_IDS = ['notetaker', 'deploy', 'hermes', 'scribe', 'chief', 'watch'] as const

const COLOR_IDS = ['sage', 'blue', 'coral', 'lilac', 'sand', 'gold', 'teal', 'pink'] as const
export type CharacterColor = (typeof COLOR_IDS)[number]

/** A named colour, or two tones of one's own with the light one first: "#B5CBA3,#93AD81". */
export function isCharacterColor(color: string): boolean {
  return COLOR_IDS.some((id) => id === color) || /^#[0-9a-f]{6},#[0-9a-f]{6}$/i.test(color)
}
