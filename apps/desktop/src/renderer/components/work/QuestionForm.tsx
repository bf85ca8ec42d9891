import { api } from '@varlo/backend/api'
import type { Id } from '@varlo/backend/dataModel'
import type { Answers, Question } from '@varlo/protocol'
import { type FormEvent, useState } from 'react'
import { useActOnce } from '../../lib/session'
import { Button } from '../Button'
import { Checkbox } from '../Checkbox'
import { Input } from '../Input'
import { OptionList } from '../OptionList'
import './QuestionForm.css'

/** Chosen options or own words, whichever came last. */
type Given = { labels: string[]; words: string }

const NOTHING: Given = { labels: [], words: '' }

interface QuestionFormProps {
  runId: Id<'runs'>
  promptId: string
  questions: Question[]
}

/** Give it the prompt's id as its key: choices must not carry over to another question. */
export function QuestionForm({ runId, promptId, questions }: QuestionFormProps) {
  const [answer, isSending] = useActOnce(api.inbox.answerQuestion)
  const [given, setGiven] = useState<ReadonlyMap<string, Given>>(new Map())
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
      {questions.map((question) => (
        <QuestionGroup
          key={question.id}
          question={question}
          given={given.get(question.id) ?? NOTHING}
          onChange={(next) => setGiven((before) => new Map(before).set(question.id, next))}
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
