import { useCallback, useState } from 'react'
import { localStore } from './storage'

/** A yes or no kept on this computer, such as whether a section is folded. */
export function useStoredFlag(key: string, initial: boolean): [boolean, (value: boolean) => void] {
  const [value, setValue] = useState(() => {
    const stored = localStore.read(key)
    return stored === undefined ? initial : stored === '1'
  })
  const set = useCallback(
    (next: boolean) => {
      setValue(next)
      localStore.write(key, next ? '1' : '0')
    },
    [key],
  )
  return [value, set]
}
