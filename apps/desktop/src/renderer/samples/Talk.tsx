/*
 * Shows a message, a day divider, an agent's question and an agent's result, all from fixed data.
 * Answers go nowhere: onAnswer resolves to true at once.
 */
import { AgentAnswer } from '../components/chat/agents/AgentAnswer'
import { AgentResults } from '../components/chat/agents/AgentResults'
import { NewDivider } from '../components/chat/Dividers'
import { Markdown } from '../components/MessageBody'
import { Piece } from './Piece'

/**
 * The id in SOURCE equals "me", so the message mentions the reader. Any id gets the same name.
 */
const MENTIONS = { nameOf: () => 'Maya Lindqvist', me: 'maya00000' }
/**
 * Backticks are escaped because the text is itself a template literal. It covers a mention, bold,
 * inline code, a diff block and a task list.
 */
const SOURCE = `<@maya00000> it prices only the **first** vehicle in \`quote.ts\`:

\`\`\`diff
- const fare = priceOf(pass, vehicles[0])
+ const fare = sum(vehicles.map((v) => priceOf(pass, v)))
\`\`\`

- [x] Find it
- [ ] Run the fare tests`

const LEDGER = { artifactId: 'ledger', name: 'June ledger', text: 'passes sold    4,812\nrefunds           96' }

export function Talk() {
  return (
    <Piece title="What is said, and what an agent asks and made">
      <Markdown source={SOURCE} mentions={MENTIONS} editedAt={0} />
      <NewDivider day="Today" />
      <AgentAnswer agent="Quill" question="Which build: staging or production?" onAnswer={async () => true} />
      <AgentResults
        artifacts={[{ ...LEDGER, urls: ['https://example.com/ledger'], truncated: true, hasData: false }]}
      />
    </Piece>
  )
}
