import { cronJobs } from 'convex/server'
import { internal } from './_generated/api'

const crons = cronJobs()

crons.interval('forget old activity', { hours: 24 }, internal.activity.sweep, {})

export default crons
