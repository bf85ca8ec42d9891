import type { Id } from '@varlo/backend/dataModel'
import { isRecord } from '@varlo/protocol/isRecord'
import { useEffect, useState, useSyncExternalStore } from 'react'
import { type SentAs, sentAs } from '../../lib/chat/sentAs'
import { textAfterSending } from '../../lib/chat/unsentWords'
import { type BoxKind, joinTexts, unsentIn } from '../../lib/preferences/unsent'
import { useSession } from '../../lib/session'

interface NewTask {
  title: string
  description: string
  projectId?: Id<'projects'>
}

interface UnsentTask extends NewTask {
  /** The words that it began with. With others, another task is meant. */
  from?: string
  /** Given with the first try. */
  sentAs?: SentAs
}

const TASK: BoxKind<UnsentTask> = {
  empty: { title: '', description: '' },
  isEmpty: ({ title, description }) => title === '' && description === '',
  read: (stored) => (isUnsentTask(stored) ? stored : undefined),
  join: (earlier, since) => ({
    ...since,
    title: since.title || earlier.title,
    description: joinTexts(earlier.description, since.description),
  }),
}

function isUnsentTask(value: unknown): value is UnsentTask {
  return isRecord(value) && typeof value.title === 'string' && typeof value.description === 'string'
}

/** What stands in the dialog for a new task. It outlasts the dialog until the task is made. */
export function useUnsentTask(given: NewTask) {
  const { memberId } = useSession().me
  const [first] = useState(() => ({ ...given, from: `${given.title}\n${given.description}`.trim() }))
  // Apart by project: on a board the task is made in that one.
  const place = first.from === '' ? `new task ${first.projectId ?? ''}` : 'new task from words'
  const unsent = unsentIn(memberId, place, TASK)
  const kept = useSyncExternalStore(unsent.subscribe, unsent.read)
  const task: UnsentTask = kept.from === first.from ? kept : first

  // A choice of project alone isn't kept.
  useEffect(
    () => () => {
      if (TASK.isEmpty(unsent.read())) unsent.write(TASK.empty)
    },
    [unsent],
  )

  return {
    task,
    change: (fields: Partial<NewTask>) => unsent.write({ ...task, sentAs: undefined, ...fields }),
    /** Makes the task once, also when its answer is lost. Only what was typed meanwhile is kept for the next one. */
    async send<Answer>(content: object, make: (idempotencyKey: string) => Promise<Answer>): Promise<Answer> {
      const sent = sentAs(content, task.sentAs)
      unsent.write({ ...task, sentAs: sent })
      const answer = await make(sent.key)
      const now = unsent.read()
      // By now the dialog may have begun with other words.
      if (answer && now.from === first.from) {
        const title = textAfterSending(now.title, task.title)
        const description = textAfterSending(now.description, task.description)
        // The same words given again are meant whole.
        const isDone = first.from !== '' || title + description === ''
        unsent.write(isDone ? TASK.empty : { ...now, title, description })
      }
      return answer
    },
  }
}
