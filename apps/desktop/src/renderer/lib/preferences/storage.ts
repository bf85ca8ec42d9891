export interface GuardedStorage {
  /** Nothing when the key is missing or storage can't be read. */
  read: (key: string) => string | undefined
  /** A write that fails is ignored. */
  write: (key: string, text: string) => void
  remove: (key: string) => void
}

export const localStore = guard(() => localStorage)
export const sessionStore = guard(() => sessionStorage)

// Even naming `localStorage` throws where the page may not use it.
function guard(storage: () => Storage): GuardedStorage {
  function attempt<Result>(use: (storage: Storage) => Result): Result | undefined {
    try {
      return use(storage())
    } catch {
      return undefined
    }
  }
  return {
    read: (key) => attempt((store) => store.getItem(key)) ?? undefined,
    write: (key, text) => attempt((store) => store.setItem(key, text)),
    remove: (key) => attempt((store) => store.removeItem(key)),
  }
}
