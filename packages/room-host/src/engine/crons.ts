import type { Functions } from '../functions/functions'
import type { Transaction } from '../transaction/transaction'
import type { Json } from '../values/json'
import { type CronSchedule, nextCronTime } from './cronTimes'
import { addJob } from './jobs'

interface Cron {
  name: string
  args: [Json]
  schedule: CronSchedule
}

/** Turns what `crons.ts` lists into scheduled jobs. One that was missed while the room was down runs once. */
export class Crons {
  private readonly crons: [identifier: string, cron: Cron][]

  constructor(private readonly functions: Functions) {
    this.crons = Object.entries(JSON.parse(functions.forTransactions().described('crons') ?? '{}'))
  }

  /** Answers when to call again. */
  scheduleDue(transaction: Transaction): number {
    const { store, now } = transaction
    const times = this.crons.map(([identifier, { name, args, schedule }]) => {
      const setting = `cron ${identifier} ${JSON.stringify(schedule)}`
      const dueAt = Number(store.setting(setting))
      const next = nextCronTime(schedule, now)
      // One further ahead than the next was saved while the clock was wrong.
      if (dueAt > now && dueAt <= next) return dueAt
      if (!Number.isNaN(dueAt)) addJob(transaction, this.functions, { name, args: args[0], ts: now / 1000 })
      store.saveSetting(setting, String(next))
      return next
    })
    return Math.min(...times)
  }
}
