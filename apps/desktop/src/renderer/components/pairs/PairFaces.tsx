import { othersOf } from '../../lib/pairs'
import type { Pair } from '../../lib/room/records'
import { Face, FaceStack } from '../Faces'

export function PersonFace({ person, size }: { person: { name: string; avatarUrl?: string }; size: number }) {
  return <Face who={{ name: person.name, avatarUrl: person.avatarUrl, kind: 'person' }} size={size} />
}

/** The first of those whom a Pair is with. Their names always stand beside it. */
export function PairFaces({ pair, size, most = 3 }: { pair: Pick<Pair, 'people'>; size: number; most?: number }) {
  return (
    <span aria-hidden style={{ display: 'contents' }}>
      <FaceStack>
        {othersOf(pair)
          .slice(0, most)
          .map((person) => (
            <PersonFace key={person.id} person={person} size={size} />
          ))}
      </FaceStack>
    </span>
  )
}
