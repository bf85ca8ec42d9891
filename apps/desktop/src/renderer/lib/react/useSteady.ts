import { useLayoutEffect, useRef, useState } from 'react'
import { sameValue } from './sameValue'

/** The same object for as long as the value is equal. */
export function useSteadyValue<Value>(value: Value): Value {
  const kept = useRef(value)
  if (!sameValue(kept.current, value)) kept.current = value
  return kept.current
}

/** One function for the component's life that calls the latest handler; nothing while there is no handler. */
export function useSteadyHandler<Args extends unknown[]>(handler: (...args: Args) => unknown): (...args: Args) => void
export function useSteadyHandler<Args extends unknown[]>(
  handler: ((...args: Args) => unknown) | undefined,
): ((...args: Args) => void) | undefined
export function useSteadyHandler<Args extends unknown[]>(
  handler: ((...args: Args) => unknown) | undefined,
): ((...args: Args) => void) | undefined {
  const latest = useRef(handler)
  useLayoutEffect(() => {
    latest.current = handler
  })
  const [steady] = useState(
    () =>
      (...args: Args) =>
        void latest.current?.(...args),
  )
  return handler && steady
}

/** The same for a record of handlers that always has the same names. The record stays the same too. */
export function useSteadyHandlers<Handlers extends Record<string, (...args: never[]) => void>>(
  handlers: Handlers,
): Handlers {
  const latest = useRef(handlers)
  useLayoutEffect(() => {
    latest.current = handlers
  })
  const [steady] = useState(() => {
    const calls = Object.keys(handlers).map((name) => [name, (...args: never[]) => latest.current[name]?.(...args)])
    return Object.fromEntries(calls)
  })
  return steady
}
