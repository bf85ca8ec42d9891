import { useEffect, useMemo, useState } from 'react'
import type { GuardedStorage } from '../../lib/preferences/storage'
import { openedUnsavedTexts, openUnsavedTexts } from '../../lib/preferences/unsavedTexts'
import { useSession } from '../../lib/session'

/** This person's unsaved texts and shapes on this computer. Nothing until they are read. */
export function useUnsavedTexts(): GuardedStorage | undefined {
  const { memberId } = useSession().me
  const [texts, setTexts] = useState(openedUnsavedTexts)
  useEffect(() => void openUnsavedTexts().then(setTexts), [])
  return useMemo(() => texts?.of(memberId), [texts, memberId])
}
