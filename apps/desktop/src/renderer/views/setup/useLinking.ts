import { useEffect, useState } from 'react'
import { defaultMachineName, type PairSource } from '../../lib/app/pairing'
import { useOneAtATime } from '../../lib/react/oneAtATime'
import { isMacWindow, pairView, type ReplaceChoice } from './setupSpec'

export type Linking = ReturnType<typeof useLinking>

/** What the link step knows. It lasts for the whole setup, over Back and forward. */
export function useLinking(source: PairSource, me: string) {
  const { current, pair, refresh } = source
  const [name, setName] = useState(defaultMachineName(me, isMacWindow()))
  const [replace, setReplace] = useState<ReplaceChoice>('no')
  const [outcome, setOutcome] = useState<{ linked?: string; error?: string }>({})
  const [alone, isBusy] = useOneAtATime()
  useEffect(refresh, [refresh])

  async function link() {
    const trimmed = name.trim()
    if (!trimmed) return
    setOutcome({})
    await pair(trimmed, { replace: replace === 'confirmed' }).then(
      () => setOutcome({ linked: trimmed }),
      (error) => setOutcome({ error: (error instanceof Error && error.message) || 'Something went wrong.' }),
    )
  }

  // The pairing is read again at the end of a try; the form stays meanwhile, and with it the focus.
  const found = pairView({ ...source, linkedNow: outcome.linked !== undefined, replace })
  const view = found === 'checking' && (isBusy || outcome.error) ? 'form' : found
  // The room may have added to the name, since the person's other computers have one too.
  const linked = outcome.linked && (current?.machine?.name ?? outcome.linked)
  return { ...outcome, linked, view, current, name, setName, setReplace, isBusy, refresh, submit: () => alone(link) }
}
