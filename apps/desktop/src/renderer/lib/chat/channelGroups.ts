// A hosted room counts each as a call whenever a window opens or finds the room again.
const MOST_GROUPS = 30

/** Each channel by itself, or in a large team a few together: by their ids, so that a new one changes only its own group. */
export function channelGroups<Id extends string>(channelIds: Id[]): Id[][] {
  if (channelIds.length <= MOST_GROUPS) return channelIds.map((id) => [id])
  const groups: Id[][] = Array.from({ length: MOST_GROUPS }, () => [])
  for (const id of channelIds.toSorted()) groups[placeOf(id)]?.push(id)
  return groups.filter((group) => group.length > 0)
}

function placeOf(id: string): number {
  let sum = 0
  for (const character of id) sum = (sum * 31 + character.charCodeAt(0)) % 1_000_003
  return sum % MOST_GROUPS
}
