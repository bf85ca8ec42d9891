import { expect, it, onTestFinished } from 'vitest'
import { agentInRoom } from '../testing/agentInRoom'

it('two watches of one query each get its present result, and stop on their own', async () => {
  const { client, mention } = await agentInRoom()
  onTestFinished(() => client.close())
  const watchInto = (counts: number[]) =>
    client.watch('messages.addressed', {}, (alerts) => Array.isArray(alerts) && counts.push(alerts.length))
  const [first, second]: [number[], number[]] = [[], []]
  const stopFirst = watchInto(first)
  await expect.poll(() => first, { timeout: 20_000 }).toEqual([0])
  watchInto(second)
  await expect.poll(() => second, { timeout: 20_000 }).toEqual([0])
  stopFirst()
  await mention('one')
  await expect.poll(() => second, { timeout: 20_000 }).toEqual([0, 1])
  expect(first).toEqual([0])
})
