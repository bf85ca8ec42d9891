import type { Id } from '@varlo/backend/dataModel'
import { describe, expect, it } from 'vitest'
import type { Machine, Run } from '../../../lib/room/records'
import { aRun } from '../../../lib/room/testing'
import { ANA, BEN, machineWith, STUDIO } from '../../../lib/work/testing'
import { type Choices, runAgain, startArguments, withinLimits } from './choices'
import { machineLine, machineNote, startReason } from './machineWords'

const ME = ANA.memberId
const BENS = { kind: 'person', member: BEN } as const
const TEAM = { kind: 'team' } as const
const MINI = machineWith({ name: 'Mini', belongsTo: TEAM })
const OFFLINE = { ...STUDIO, online: false }

const CHOSEN: Choices = {
  harness: 'claude-code',
  via: 'terminal',
  prompt: '',
  machineId: STUDIO.machineId,
  profileId: 'work' as Id<'profiles'>,
  access: 'open',
  mode: 'auto',
}

it.each<[string, Partial<Run>, string | undefined]>([
  ['an agent in a terminal', { harness: 'codex' }, 'codex in a terminal'],
  ['an agent in a thread', { harness: 'codex', terminalId: undefined }, 'codex in a thread'],
  ['a program that someone shared', { harness: 'vim' }, undefined],
  ['a session that joined by itself', { harness: 'codex', joined: true }, undefined],
])('runs the same again for %s, or nothing', (_what, run, expected) => {
  const again = runAgain(aRun('stopped', { machine: STUDIO, ...run }))
  expect(again && `${again.harness} in a ${again.via}`).toBe(expected)
})

describe('the choices', () => {
  it('stay as they are while everything is allowed', () => {
    expect(withinLimits(CHOSEN, [MINI, STUDIO], ME)).toBe(CHOSEN)
  })

  it.each<[string, Partial<Choices>, Machine[], Partial<Choices>]>([
    [
      'leave a blocked machine, and its profile',
      {},
      [OFFLINE, MINI],
      { machineId: MINI.machineId, profileId: undefined },
    ],
    ['have no machine when none is open', {}, [OFFLINE], { machineId: undefined, profileId: undefined }],
    ["come down to the machine's access", {}, [{ ...STUDIO, mostOpenAccess: 'suggest' }], { access: 'suggest' }],
    [
      'drop a mode above the cap',
      {},
      [{ ...STUDIO, mostPermissiveMode: 'auto-accept-edits' }],
      { mode: 'approval-required' },
    ],
    [
      'drop what the harness lacks',
      { harness: 'codex' },
      [STUDIO],
      { mode: 'approval-required', profileId: undefined },
    ],
    [
      'stay on a machine whose slots are all used, for a thread',
      { via: 'thread' },
      [{ ...STUDIO, belongsTo: TEAM, slots: 0 }],
      {},
    ],
    ['keep for a thread a mode that a terminal lacks', { harness: 'opencode', via: 'thread' }, [STUDIO], {}],
    [
      'leave the thread for what T3 Code cannot run',
      { harness: 'shell', via: 'thread' },
      [STUDIO],
      { via: 'terminal', mode: 'approval-required', profileId: undefined },
    ],
  ])('%s', (_what, change, machines, expected) => {
    expect(withinLimits({ ...CHOSEN, ...change }, machines, ME)).toEqual({ ...CHOSEN, ...change, ...expected })
  })

  it.each([
    ['codex', ['tmux', 'codex'], undefined],
    ['claude-code', ['codex', 'claude'], undefined],
    ['claude-code', ['tmux'], undefined],
    ['claude-code', ['codex'], STUDIO.machineId],
  ])('begin with %s where the bridge found %j and the machine was %s', (harness, tools, machineId) => {
    expect(withinLimits({ ...CHOSEN, machineId }, [{ ...STUDIO, tools }], ME)).toMatchObject({ harness })
  })

  it('send the profile and a trimmed repository, and neither a blank one nor the default mode', () => {
    expect(startArguments(CHOSEN, STUDIO, ' a/b ')).toMatchObject({
      repo: 'a/b',
      profileId: 'work',
      runtimeMode: 'auto',
    })
    const plain = startArguments({ ...CHOSEN, mode: 'approval-required' }, STUDIO, ' ')
    expect(plain).toMatchObject({ repo: undefined, runtimeMode: undefined })
  })
})

it.each<[Partial<Machine>, string, string]>([
  [{ slotsInUse: 2 }, 'Yours (no slot used)', 'Your machine with up to Take control'],
  [{ belongsTo: BENS, slots: 1 }, '1 of 1 slot free', "Ben's machine with up to Take control"],
  [
    { belongsTo: BENS, mostOpenAccess: 'watch' },
    'Set to View',
    "Ben's machine is set to View: teammates can't start runs.",
  ],
  [{ belongsTo: TEAM, slotsInUse: 3 }, 'No free slot', 'Team machine with up to Take control. No free slots.'],
  [{ online: false }, 'Offline', 'Your machine with up to Take control. Bridge is offline.'],
  [{ sharingStopped: true }, 'Sharing stopped', 'Your machine with up to Take control. Sharing is stopped.'],
])('a machine with %j reads "%s"', (fields, note, line) => {
  const machine = { ...STUDIO, ...fields }
  const start = { me: ME, isThread: false }
  expect([machineNote(machine, start), machineLine(machine, start)]).toEqual([note, line])
})

it.each([
  ['Loading machines…', undefined],
  ['Studio: Bridge is offline.', [OFFLINE]],
  ['No machine available. Check the list above.', [OFFLINE, { ...MINI, slots: 0 }]],
  [undefined, [OFFLINE, MINI]],
])('the reason that nothing can start: %s', (reason, machines) => {
  expect(startReason(machines, { me: ME, isThread: false })).toBe(reason)
})
