import { type ReactNode, useState } from 'react'
import { questionChoices } from '../../../lib/chat'
import { useOneAtATime } from '../../../lib/react/oneAtATime'
import { Button } from '../../Button'
import { Icon } from '../../Icon'
import './agents.css'

interface AgentAnswerProps {
  agent: string
  question: string
  /** Stands at the end of the head. */
  details?: ReactNode
  /** Given only to someone who may answer. It tells whether the answer went through. */
  onAnswer?: (text: string) => Promise<boolean>
}

/** An agent waits: the choices that its question names, as buttons. */
export function AgentAnswer({ agent, question, details, onAnswer }: AgentAnswerProps) {
  const [chosen, setChosen] = useState<string>()
  const [alone, isSending] = useOneAtATime()
  const choices = onAnswer ? [...new Set(questionChoices(question))] : []

  async function send(choice: string) {
    setChosen(choice)
    if (!(await onAnswer?.(choice))) setChosen(undefined)
  }

  return (
    <fieldset className="agent-card agent-answer on-amber" aria-label={`Answer ${agent}`}>
      <header>
        <Icon name="alert" size={16} />
        <b className="grow">
          {agent} is waiting on {onAnswer ? 'your' : 'an'} answer
        </b>
        {details}
      </header>
      <div className="agent-choices">
        {choices.map((choice) => (
          <Button
            key={choice}
            icon={choice === chosen ? 'tick' : undefined}
            aria-pressed={choice === chosen}
            disabled={isSending}
            onClick={() => alone(() => send(choice))}
          >
            {choice.replace(/^./u, (first) => first.toUpperCase())}
          </Button>
        ))}
        <span className="help">{choices.length > 0 ? 'Or reply below.' : 'Reply below.'}</span>
      </div>
    </fieldset>
  )
}
