import { api } from '@varlo/backend/api'
import type { Answers, Question } from '@varlo/protocol'
import { type FormEvent, useSyncExternalStore } from 'react'
import { createStore, type Store } from '../../lib/react/store'
import type { RunCardClock } from '../../lib/react/useNow'
import type { Run } from '../../lib/room/records'
import { useActOnce, useSession } from '../../lib/session'
import { DELIVERY_MS } from '../../lib/states'
import { Button } from '../Button'
import { Checkbox } from '../Checkbox'
import { Input } from '../Input'
import { OptionList } from '../OptionList'
import { useClockText } from './useClockText'
import './QuestionForm.css'

/** Chosen options or own words, whichever came last. */
type Given = { labels: string[]; words: string }

type Choices = ReadonlyMap<string, Given>

const NOTHING: Given = { labels: [], words: '' }

// Outside the form, which goes while an answer is on its way: when it doesn't arrive, it is there to be sent again.
const choicesMade = new Map<string, Store<Choices>>()

interface QuestionFormProps {
  run: Pick<Run, 'runId' | 'questionAnswer'>
  promptId: string
  questions: Question[]
  clock: RunCardClock
}

/** How far the answer to these questions has got. */
export function useQuestionDelivery({ run, promptId, clock }: Omit<QuestionFormProps, 'questions'>) {
  const answeredAt = run.questionAnswer?.promptId === promptId ? run.questionAnswer.at : undefined
  const textAt = (now: number) =>
    answeredAt === undefined ? 'none' : now < answeredAt + DELIVERY_MS ? 'sending' : 'failed'
  return useClockText(clock, textAt, answeredAt !== undefined)
}

/** Give it the prompt's id as its key. */
export function QuestionForm({ run, promptId, questions, clock }: QuestionFormProps) {
  const { runId } = run
  const delivery = useQuestionDelivery({ run, promptId, clock })
  const [answer, isSending] = useActOnce(api.inbox.answerQuestion)
  const choices = choicesFor(`${runId} ${promptId} ${useSession().me.memberId}`)
  const given = useSyncExternalStore(choices.subscribe, choices.read)
  const send = (answers: Answers) => answer({ runId, promptId, answers })
  const [first] = questions
  const isOneTap = questions.length === 1 && !first?.multiSelect && Boolean(first?.options.length)
  const answers = questions.map((question) => [question.id, answerOf(question, given.get(question.id))] as const)
  const isReady = answers.every(([, one]) => one.length > 0)

  function submit(event: FormEvent) {
    event.preventDefault()
    if (isReady) void send(Object.fromEntries(answers))
  }

  return (
    <form className="questions" onSubmit={submit}>
      {delivery === 'failed' && (
        <p className="small bad" role="status">
          Couldn't deliver answer. Try again.
        </p>
      )}
      {questions.map((question) => (
        <QuestionGroup
          key={question.id}
          question={question}
          given={given.get(question.id) ?? NOTHING}
          onChange={(next) => choices.write(new Map(given).set(question.id, next))}
          onTap={isOneTap ? (label) => send({ [question.id]: label }) : undefined}
          isSending={isSending}
        />
      ))}
      {(isReady || !isOneTap) && (
        <footer>
          <Button type="submit" variant="primary" disabled={!isReady} pending={isSending}>
            Send answer
          </Button>
          {!isReady && (
            <span className="help">
              {questions.length === 1 ? 'Select or enter an answer.' : 'Answer all questions to send.'}
            </span>
          )}
        </footer>
      )}
    </form>
  )
}

function choicesFor(form: string): Store<Choices> {
  const choices = choicesMade.get(form) ?? createStore<Choices>(new Map())
  choicesMade.set(form, choices)
  return choices
}

function answerOf({ multiSelect }: Question, { labels, words } = NOTHING): string | string[] {
  return words.trim() || (multiSelect ? labels : (labels[0] ?? ''))
}

interface GroupProps {
  question: Question
  given: Given
  onChange: (given: Given) => void
  /** Where one press on an option answers the whole form. */
  onTap: ((label: string) => unknown) | undefined
  isSending: boolean
}

function QuestionGroup(props: GroupProps) {
  const { question, given, onChange } = props
  const { header, options, allowCustomAnswer } = question
  return (
    <fieldset>
      <legend>
        <b>{header}</b> {question.question !== header && <span className="soft">{question.question}</span>}
      </legend>
      {options.length > 0 && <Options {...props} />}
      {allowCustomAnswer && (
        <Input
          aria-label={`${header}: your own answer`}
          placeholder={options.length > 0 ? 'Type your own answer' : 'Your answer'}
          value={given.words}
          onChange={({ target: { value: words } }) => onChange({ words, labels: words.trim() ? [] : given.labels })}
        />
      )}
    </fieldset>
  )
}

function Options({ question: { header, options, multiSelect }, given, onChange, onTap, isSending }: GroupProps) {
  const choose = (labels: string[]) => onChange({ labels, words: '' })
  if (!onTap && !multiSelect) {
    const rows = options.map((option) => ({ value: option.label, label: <OptionText {...option} /> }))
    return (
      <OptionList aria-label={header} value={given.labels[0]} options={rows} onChange={(label) => choose([label])} />
    )
  }
  return (
    <div className="questions-options">
      {options.map((option) => {
        const { label } = option
        const others = given.labels.filter((chosen) => chosen !== label)
        return onTap ? (
          <Button key={label} forGood aria-disabled={isSending || undefined} onClick={() => onTap(label)}>
            <OptionText {...option} />
          </Button>
        ) : (
          <Checkbox
            key={label}
            checked={given.labels.includes(label)}
            onChange={(isChecked) => choose(isChecked ? [...others, label] : others)}
          >
            <OptionText {...option} />
          </Checkbox>
        )
      })}
    </div>
  )
}

function OptionText({ label, description }: Question['options'][number]) {
  return (
    <span>
      {label}
      {description && description !== label && <span className="questions-about"> {description}</span>}
    </span>
  )
}
