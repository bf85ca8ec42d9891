import { type ComponentType, type FunctionComponent, useEffect, useState } from 'react'

type Arrival<Props> = { View: ComponentType<Props> } | { error: unknown }

/**
 * A component whose script loads when it is first drawn. Unlike `lazy`, it shows the moment the script is there
 * (React holds suspended content back for 300 ms), and "Try again" after a failed load really tries again.
 */
export function onDemand<Props extends object>(load: () => Promise<ComponentType<Props>>): FunctionComponent<Props> {
  let loaded: Arrival<Props> | undefined

  return function OnDemand(props) {
    const [arrival, setArrival] = useState(loaded)
    useEffect(() => {
      if (arrival) return
      load().then(
        (View) => {
          loaded = { View }
          setArrival(loaded)
        },
        (error: unknown) => setArrival({ error }),
      )
    }, [arrival])

    if (!arrival) return null
    if ('error' in arrival) throw arrival.error
    return <arrival.View {...props} />
  }
}
