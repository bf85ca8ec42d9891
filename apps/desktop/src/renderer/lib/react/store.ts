/** A value that lives outside React, in the form that `useSyncExternalStore` takes. */
export interface Store<Value> {
  read(): Value
  write(value: Value): void
  subscribe(listener: () => void): () => void
}

export function createStore<Value>(initial: Value): Store<Value> {
  const listeners = new Set<() => void>()
  let current = initial
  return {
    read: () => current,
    write(value) {
      current = value
      for (const listener of listeners) listener()
    },
    subscribe(listener) {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
  }
}

/** One field of a stored record, as a store of its own. */
export function fieldOf<Value extends object, Name extends keyof Value>(
  store: Store<Value>,
  name: Name,
): Store<Value[Name]> {
  return {
    read: () => store.read()[name],
    write: (value) => store.write({ ...store.read(), [name]: value }),
    subscribe: store.subscribe,
  }
}
