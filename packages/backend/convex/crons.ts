import { cronJobs } from 'convex/server'
import { internal } from './_generated/api'

const crons = cronJobs()

crons.interval('forget old activity', { hours: 24 }, internal.activity.sweep, {})
crons.interval('forget old alerts, post keys and uploads', { hours: 1 }, internal.messageJobs.sweepExpired, {})
crons.interval('give old texts their time', { hours: 1 }, internal.messageJobs.dateTexts, {})
crons.interval('delete files that nothing keeps', { hours: 24 }, internal.messageJobs.sweepFiles, {})
crons.interval('forget shapes that were removed long ago', { hours: 24 }, internal.canvas.sweepRemoved, {})
crons.interval('look after cloud machines', { minutes: 1 }, internal.cloudMachines.checkAll, {})
crons.interval('sync GitHub accounts', { hours: 6 }, internal.github.syncAll, { cursor: null })
crons.interval('forget expired pairing codes', { hours: 24 }, internal.machines.sweepCodes, {})
crons.interval('forget the output of terminals that ended long ago', { hours: 24 }, internal.terminals.sweepHistory, {})
crons.interval('forget the conversation of threads that ended long ago', { hours: 24 }, internal.threads.sweepItems, {})
crons.interval('forget expired pair codes', { hours: 1 }, internal.pairs.sweepCodes, {})
crons.interval('end joined runs that fell silent', { minutes: 1 }, internal.joined.sweepSilent, {})
crons.interval('check what the rosters read', { hours: 1 }, internal.runs.checkRosters, { cursor: null })

export default crons
