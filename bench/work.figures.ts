import { api } from '@varlo/backend/api'
import { makeTeam, pairMachine, type TestRun } from '@varlo/backend/testing'
import { startTestHost } from '@varlo/room-host/testing'
import { expect, it, onTestFinished } from 'vitest'
import { percentile, report, timeEach } from './figures'
import { clientOf, follow } from './roomClients'

// The room's share of what the work views show: from a client's question to its answer, without drawing.

const TIMES = 15

it('history', async () => {
  const team = await teamWithMachine()
  const run = await team.machine.start(team.ana)
  const piece = `\x1b[32m✓\x1b[0m ${'x'.repeat(49)}\r\n`.repeat(256)
  const client = await clientOf(team, team.ana)
  const type = () => client.mutation(api.terminals.input, { terminalId: run.terminalId, data: 'x' })
  const baseline = { name: 'without history', value: percentile(await timeEach(100, type), 95) }
  await timeEach(256, () => run.print(piece))
  const value = percentile(await timeEach(100, type), 95)
  report({ name: 'A key taken after 4 MiB of output, p95', value, unit: 'ms', atMost: 30, baseline })
  await run.exit()
  let read = 0
  const samples = await timeEach(TIMES, () => follow(client, run.terminalId, ({ data }) => (read += data.length)))
  expect(read).toBe(TIMES * 256 * piece.length)
  report({ name: '4 MiB of history read, p95', value: percentile(samples, 95), unit: 'ms', atMost: 1000 })
})

it('board', async () => {
  const team = await teamWithMachine()
  const { ana, machine } = team
  const client = await clientOf(team, ana)
  const firstPageWith = async (taskCount: number) => {
    const projectId = await ana.mutation(api.projects.create, { name: `${taskCount} tasks`, repos: [] })
    const tasks = Array.from({ length: 25 }, (_, at) => ({
      title: `Task ${at}`,
      description: 'What done is. '.repeat(30),
    }))
    await timeEach(taskCount / tasks.length, async (batch) => {
      const taskIds = await ana.mutation(api.tasks.createMany, { tasks, projectId })
      if (batch === 0) for (const taskId of taskIds) await machine.start(ana, { taskId })
    })
    const ask = (id: number) =>
      client.query(api.tasks.boardPaged, { projectId, paginationOpts: { numItems: 25, cursor: null, id } })
    return percentile(await timeEach(TIMES, ask), 95)
  }
  const baseline = { name: 'of 25 tasks', value: await firstPageWith(25) }
  report({
    name: 'First page of 1,000 tasks, p95',
    value: await firstPageWith(1000),
    unit: 'ms',
    atMost: 300,
    baseline,
  })
})

it('inbox', async () => {
  const team = await teamWithMachine()
  const { ana, machine } = team
  const runs: TestRun[] = []
  const fillTo = async (rowCount: number) => {
    while (runs.length < rowCount) {
      const run = await machine.start(ana, {
        taskId: await ana.mutation(api.tasks.create, { title: `Task ${runs.length}` }),
      })
      await (runs.push(run) % 3 === 0 ? run.exit() : run.report('working'))
    }
    const client = await clientOf(team, ana)
    await client.query(api.members.me, {})
    const opening = await timeEach(TIMES, () => client.query(api.inbox.get, {}))

    let onAsked = (_action?: string) => {}
    const stop = client.onUpdate(api.inbox.get, {}, ({ needsYou }) => onAsked(needsYou[0]?.runs[0]?.prompt?.action))
    const asking = await timeEach(40, (number) => {
      const shown = new Promise<void>((resolve) => (onAsked = (action) => action === `rm ${number}` && resolve()))
      return Promise.all([shown, runs[0]?.ask(`rm ${number}`)])
    })
    stop()
    return { opening: percentile(opening, 95), asking: percentile(asking, 95) }
  }
  const [few, many] = [await fillTo(10), await fillTo(500)]
  const figure = (name: string, kind: 'opening' | 'asking', atMost: number) =>
    report({ name, value: many[kind], unit: 'ms', atMost, baseline: { name: 'with 10 rows', value: few[kind] } })
  figure('An Inbox of 500 rows read, p95', 'opening', 300)
  figure("An agent's question to its row among 500, p95", 'asking', 100)
})

async function teamWithMachine() {
  const host = await startTestHost()
  onTestFinished(() => host.stop())
  const { ana } = await makeTeam(host, ['Ana'])
  return { host, ana, machine: await pairMachine(host, ana) }
}
