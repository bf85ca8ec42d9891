/*
 * Turns cloud machine records into the words the settings show: a short state, a size, and a
 * sentence on what happens next. The functions are pure, and the caller passes in the current
 * time. A failed state can mean a failed start or a failed stop, and `stopFailed` tells which.
 */
import { type CloudMachine, type CloudState, GB_PER_VCPU } from '@varlo/backend/lib/cloudRules'
import { agoText, counted, timeLeft } from '../../../lib/words/format'

const STATE_LABEL: Record<CloudState, string> = {
  creating: 'Setting up',
  starting: 'Starting',
  running: 'Running',
  stopping: 'Stopping',
  stopped: 'Stopped',
  failed: "Didn't start",
  deleting: 'Deleting',
  deleted: 'Deleted',
}

const STOP_REASON = {
  idle: 'no live work',
  admin: 'an admin stopped it',
  provider: 'its provider stopped it',
  bridge_missing: "its bridge didn't come back",
  start_failed: "it couldn't start",
}

export function stateWord({ state, stopFailed }: CloudMachine): string {
  return state === 'failed' && stopFailed ? "Didn't stop" : STATE_LABEL[state]
}

/**
 * Only a running machine counts as up; one that is still starting doesn't.
 */
export function cloudListState(cloud: CloudMachine): { label: string; up: boolean } {
  return { label: `Cloud ${stateWord(cloud).toLowerCase()}`, up: cloud.state === 'running' }
}

/**
 * Memory is derived from the vCPU count. At 2 GB per vCPU, a machine with 4 would read 8 GB.
 */
export function sizeWords(vcpus: number): string {
  return `${counted(vcpus, 'vCPU')}, ${vcpus * GB_PER_VCPU} GB`
}

/**
 * There is no default case: each state returns, so a state added to the type shows up as a type
 * error here.
 */
export function detailLine(cloud: CloudMachine, liveTerminals: number, now: number): string {
  const { stopsIdleAt, idleMinutes, stoppedAt, stopReason } = cloud
  switch (cloud.state) {
    case 'running':
      if (liveTerminals > 0 || stopsIdleAt === undefined)
        return `Stops ${idleMinutes} minutes after the last live work ends.`
      // Once the deadline has passed, "a moment" replaces a time that would be zero or negative.
      // The trailing " left" is cut because it wouldn't fit after "Stops in".
      return `Stops in ${stopsIdleAt > now ? timeLeft(stopsIdleAt, now).replace(/ left$/, '') : 'a moment'} unless a terminal or run starts.`
    case 'stopped': {
      // The blank and the colon belong to the optional parts, so with neither part the text is
      // still a clean "Stopped."
      const when = stoppedAt === undefined ? '' : ` ${agoText(stoppedAt, now)}`
      const why = stopReason ? `: ${STOP_REASON[stopReason]}` : ''
      return `Stopped${when}${why}. Disk, settings, and profiles are kept. Wakes automatically when needed.`
    }
    case 'creating':
      return 'Installing and pairing bridge. Takes a few minutes the first time.'
    case 'starting':
      return 'Booting from saved disk. New terminals wait for the bridge.'
    case 'stopping':
      return `Saving disk before ${cloud.startsAfterStop ? 'restarting' : 'stopping'}.`
    case 'failed':
      return cloud.stopFailed
        ? "Couldn't stop this machine, so it may still cost money. The room keeps trying, or an admin can stop it now."
        : 'Start failed. Try again or check the error below.'
    case 'deleting':
    case 'deleted':
      return 'Deleting machine and disk.'
  }
}
