import { type ComponentType, type FunctionComponent, type ReactNode, useEffect, useState } from 'react'

type Arrival<Props> = { View: ComponentType<Props> } | { error: unknown }

export type OnDemand<Props> = FunctionComponent<Props> & { fetchScript(): Promise<unknown> }

/**
 * A component whose script loads when it is first drawn. Unlike `lazy`, it shows the moment the script is there
 * (React holds suspended content back for 300 ms), and "Try again" after a failed load really tries again.
 */
export function onDemand<Props extends object>(
  load: () => Promise<ComponentType<Props>>,
  meanwhile: ReactNode = null,
): OnDemand<Props> {
  let loaded: Arrival<Props> | undefined
  let hasFailed = false

  async function fetchScript(): Promise<Arrival<Props>> {
    try {
      loaded ??= { View: await load() }
      return loaded
    } catch (error) {
      return { error }
    }
  }

  function OnDemand(props: Props) {
    const [arrival, setArrival] = useState(loaded)
    useEffect(() => {
      if (arrival) return
      // It may be drawn in several places at once, which then fail together.
      const isAnotherTry = hasFailed
      void fetchScript().then((next) => {
        hasFailed = 'error' in next
        // A new build takes the scripts of an open page away for good. Only a new page knows the new ones.
        if (hasFailed && isAnotherTry) location.reload()
        setArrival(next)
      })
    }, [arrival])

    if (!arrival) return meanwhile
    if ('error' in arrival) throw arrival.error
    return <arrival.View {...props} />
  }

  return Object.assign(OnDemand, { fetchScript })
}
