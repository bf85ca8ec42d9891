import { cronJobs } from 'convex/server'
import { internal } from './_generated/api'

const crons = cronJobs()

crons.interval('forget old activity', { hours: 24 }, internal.activity.sweep, {})
crons.interval('forget old alerts, post keys and uploads', { hours: 1 }, internal.messageJobs.sweepExpired, {})
crons.interval('delete files that nothing keeps', { hours: 24 }, internal.messageJobs.sweepFiles, {})

export default crons
