import { Face, FaceStack, type Who } from '../Faces'
import './head.css'

const WATCHING_FACES = 3

type Watcher = Who & { memberId: string }

/** Who else has the screen open. The driver is named in the pill. */
export function Watching({ watching, me, driverId }: { watching: readonly Watcher[]; me: string; driverId?: string }) {
  const others = otherWatchers(watching, me, driverId)
  const isDriving = driverId === me
  if (others.length === 0 && isDriving) return null
  return (
    <span className="watching" title={others.map(({ name }) => name).join(', ') || undefined}>
      {others.length > 0 && (
        <FaceStack>
          {others.slice(0, WATCHING_FACES).map((watcher) => (
            <Face key={watcher.memberId} who={watcher} />
          ))}
        </FaceStack>
      )}
      <span className="cut">{watchingText(others, isDriving)}</span>
    </span>
  )
}

export function otherWatchers(watching: readonly Watcher[], me: string, driverId?: string): Watcher[] {
  const others = watching.filter(({ memberId }) => memberId !== me && memberId !== driverId)
  return [...new Map(others.map((watcher) => [watcher.memberId, watcher])).values()]
}

export function watchingText(others: readonly { name: string }[], isDriving: boolean): string {
  const [first, second] = others
  if (!first) return isDriving ? 'No one else is watching' : "You're watching"
  if (!second) return isDriving ? `${first.name} is watching` : `You and ${first.name} are watching`
  const rest = others.length === 2 ? second.name : `${others.length - 1} others`
  return `${isDriving ? '' : 'You, '}${first.name} and ${rest} are watching`
}
