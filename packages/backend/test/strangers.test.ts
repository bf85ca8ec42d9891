/*
 * Calls the functions in the registry with arguments generated from their own validators, and
 * checks what strangers, outsiders, weak keys and wrong values get out of them. `furnish` fills a
 * team with rows and returns their ids by table name; `sampleOf` walks a validator and looks up
 * the ids it needs there. Tests collect the names of offending functions in a list and compare it
 * with an empty one, so one run reports them together. The two tests that compare rows before and
 * after need their snapshot taken once all the set-up is done, or the set-up itself would count as
 * a change.
 */
import { makeFunctionReference } from 'convex/server'
import type { GenericValidator, PropertyValidators } from 'convex/values'
import { expect, it } from 'vitest'
import { api } from '../convex/_generated/api'
import type { Id, TableNames } from '../convex/_generated/dataModel'
import { REGISTRY } from '../convex/registry'
import schema from '../convex/schema'
import {
  addAgentWithKey,
  askMcp,
  CALL_SETTINGS,
  callWithNotes,
  joinSession,
  makeTeam,
  openRoom,
  pairMachine,
  type Room,
  refusalOf,
  serveCallback,
  type TestMember,
  uploadTo,
} from '.'
import { seedGitHub } from './support/github'

// These go through the registry, so that every new function is held to them.
const TEAM_FUNCTIONS = [...REGISTRY].filter(([, { realm }]) => realm === 'team')
/**
 * Taken from the schema, so a new table joins the snapshots by itself. The cast is needed because
 * `Object.keys` returns plain strings.
 */
const TABLES = Object.keys(schema.tables) as TableNames[]
/**
 * Mutations that a key with just `zozu.read` may call. The test compares the part of a name after
 * its dot, so an entry such as `close` exempts that mutation in any module that has one.
 */
const READING_ALONE = [
  'attachmentLink',
  'close',
  'closeView',
  'heartbeat',
  'markRead',
  'markSeen',
  'markUnread',
  'openView',
  'reopen',
  'setEmailNotifications',
  'setNotify',
  'watch',
]

/**
 * JSON text of 40,000 brackets, not an array: it is spliced into a request body, so the test
 * itself never has to serialise 20,000 levels.
 */
const DEEP = `${'['.repeat(20_000)}${']'.repeat(20_000)}`
/**
 * All four are valid `float64` values, so they pass the check of types and reach the function:
 * zero, a negative, a fraction and one far beyond the exact integers.
 */
const WRONG_NUMBERS = [0, -1, 1.5, 1e300]
// Half a character, marks that take long to put in order, and more than a record holds.
const WRONG_TEXTS = ['', '\0\ud83d', `a${'\u0316\u0301'.repeat(60_000)}`, 'x'.repeat(1_100_000)]

/**
 * Ids by table name. An entry may be undefined, for instance when a list came back empty, and
 * `sampleOf` then fails with the table's name.
 */
type Ids = Record<string, string | undefined>

it("no function reads or changes another team's row for whoever knows its id", async () => {
  const room = await openRoom({ env: CALL_SETTINGS })
  const { ana, ben } = await makeTeam(room, ['Ana', 'Ben'])
  const { eve, mal } = await makeTeam(room, ['Eve', 'Mal'])
  const theirs = await furnish(room, ana, ben)
  const own = await furnish(room, eve, mal)
  // Taken after both teams are furnished; from here on no call may change a row in any table of
  // the schema.
  const before = await everyRow(room)
  const answered: string[] = []
  for (const [name, { kind, args: fields }] of TEAM_FUNCTIONS) {
    for (const [field, validator] of Object.entries(fields)) {
      // Looks for an id at any depth of the validator, such as inside an array or a union. Fields
      // without one can't point at the other team and are skipped.
      if (!/"tableName"/.test(JSON.stringify(validator))) continue
      // Eve's other arguments are her own rows, so a refusal must come from the one field that
      // points at Ana's team. Optional ids within that field are filled in too.
      const args = { ...sampleOfFields(fields, own), [field]: sampleOf(validator, theirs, true) }
      // Convex names a function by module and name with a colon, so `spaces.share` becomes
      // `spaces:share`.
      const reference = name.replace('.', ':')
      const call =
        kind === 'query'
          ? eve.query(makeFunctionReference<'query'>(reference), args)
          : eve.mutation(makeFunctionReference<'mutation'>(reference), args)
      // Being accepted is no offence by itself: a query may answer with nothing. It counts when
      // the answer holds 31 lower-case letters or digits in a row, as an id would. Awaiting `call`
      // again reads the settled promise and doesn't run the function twice.
      if ((await refusalOf(call)) === 'accepted' && /[a-z0-9]{31}/.test(JSON.stringify(await call)))
        answered.push(`${name} ${field}`)
    }
  }
  expect(answered).toEqual([])
  expect(await everyRow(room)).toEqual(before)
})

it('a teammate outside a private channel learns nothing of its call, its task or its browser, and changes none', async () => {
  const room = await openRoom({ env: CALL_SETTINGS })
  const { ana, ben } = await makeTeam(room, ['Ana', 'Ben'])
  // Ordinary rows for ids of tables that the hidden set below doesn't cover.
  const open = await furnish(room, ana, ben)
  // No members are named, so Ben is on the team but outside the channel. The word "merger" is the
  // marker: it is in the channel's name, the proposals' title and the terminal's output.
  const channelId = await ana.mutation(api.channels.createPrivate, { name: 'merger', memberIds: [] })
  const { callId, participationId } = await ana.mutation(api.calls.join, { channelId })
  const proposed = { callId, channelId, title: 'The merger', status: 'pending' } as const
  // Two proposals are needed: one is accepted to make the task, while the other stays pending for
  // functions that act on an open proposal.
  const [accepted, pending] = await room.run(async ({ db }) => {
    const teamId = (await db.get(channelId))?.teamId ?? expect.fail()
    const propose = () => db.insert('callProposals', { ...proposed, teamId })
    return [await propose(), await propose()] as const
  })
  // The task comes out of the private call, and the run below is started on it, so both should be
  // as hidden as the channel.
  const taskId = await ana.mutation(api.calls.acceptProposal, { proposalId: accepted })
  const run = await (await pairMachine(room, ana)).start(ana, { taskId, access: 'open' })
  await run.print('merger')
  await run.report('waiting')
  const hidden: Ids = {
    ...{ channels: channelId, calls: callId, callJoins: participationId, callProposals: pending },
    ...{ tasks: taskId, runs: run.runId, terminals: run.terminalId },
    ...(await seedBrowser(room, ana, channelId)),
  }
  // Reads just the hidden rows, since Ben may rightly change others with the mutations he is
  // allowed. `Object.values` mixes ids of many tables, hence the cast.
  const hiddenRows = () => room.run(({ db }) => Promise.all(Object.values(hidden).map((id) => db.get(id as never))))
  const before = await hiddenRows()
  const telling: string[] = []
  for (const [name, { kind, args: fields }] of TEAM_FUNCTIONS) {
    // A mutation is tried when it takes an id of a hidden table. Queries are all tried, because a
    // list can give the word away without being asked about the channel.
    const isAimed = Object.keys(hidden).some((table) => JSON.stringify(fields).includes(`"tableName":"${table}"`))
    if (kind !== 'query' && !isAimed) continue
    // Once with the required fields and once with the optional ones too, since a filter left out
    // can lead to a wider answer.
    for (const withOptional of [false, true]) {
      // Hidden ids come last and so replace the open ones of the same table.
      const args = sampleOfFields(fields, { ...open, ...hidden }, withOptional)
      const reference = name.replace('.', ':')
      const call =
        kind === 'query'
          ? ben.query(makeFunctionReference<'query'>(reference), args)
          : ben.mutation(makeFunctionReference<'mutation'>(reference), args)
      // A refusal is turned into text and searched as well, so an error message that mentions the
      // marker also counts as telling.
      if (/merger/.test(JSON.stringify(await call.catch(String)) ?? '')) telling.push(name)
    }
  }
  expect(telling).toEqual([])
  expect(await hiddenRows()).toEqual(before)
})

it('a key that may only read changes nothing but its own reading, and one without scopes learns only who it is', async () => {
  const room = await openRoom()
  const { ana } = await makeTeam(room, ['Ana'])
  const agent = await addAgentWithKey(room, ana, 'Scout', ['zozu.read'])
  // As an admin the agent isn't held back by its role, so a `forbidden` below is down to the key's
  // scopes.
  await ana.mutation(api.members.setRole, { memberId: agent.memberId, role: 'admin' })
  // Calls functions of the given kinds without arguments and returns those that don't answer
  // `forbidden`. A complaint about the missing arguments counts as admitted, so scopes have to be
  // checked before arguments.
  const admitted = async (kinds: string[]) => {
    const names: string[] = []
    for (const [name, { kind }] of REGISTRY) {
      if (kinds.includes(kind) && (await agent.call(name))?.code !== 'forbidden') names.push(name)
    }
    return names
  }
  expect((await admitted(['mutation'])).filter((name) => !READING_ALONE.includes(name.split('.')[1] ?? ''))).toEqual([])
  // The same key, now without scopes, is tried on queries as well as mutations.
  await ana.mutation(api.agents.setKeyScopes, { keyId: agent.keyId, scopes: [] })
  expect(await admitted(['query', 'mutation'])).toEqual(['members.me'])
})

it('no function takes a wrong argument as a fault of the room', async () => {
  const room = await openRoom({ env: CALL_SETTINGS })
  const { ana, ben } = await makeTeam(room, ['Ana', 'Ben'])
  const ids = await furnish(room, ana, ben)
  const faults: string[] = []
  // The whole registry this time, not just the team's functions.
  for (const [name, { realm, args: fields }] of REGISTRY) {
    // A new sign-in for each function, so that nothing an earlier call did to its token carries
    // over.
    const { token } = await signInOf(room, ana, realm === 'run')
    // Functions of other realms may take ids of tables that `furnish` doesn't fill. The proxy
    // answers `none` for those, where a plain lookup would fail the test.
    const usual = sampleOfFields(fields, new Proxy(ids, { get: (known, table: string) => known[table] ?? 'none' }))
    for (const [field, validator] of Object.entries(fields)) {
      for (const wrong of wrongValuesFor(validator, ids)) {
        // One field is wrong at a time, so a fault can be put down to it. The quoted word `DEEP`
        // is swapped for the nested arrays after serialising.
        const args = JSON.stringify({ ...usual, [field]: wrong }).replace('"DEEP"', DEEP)
        const headers = { authorization: `Bearer ${token}` }
        const body = `{"fn":"${name}","args":${args}}`
        // Goes over HTTP because the status is what is judged: a refusal below 500 is as good as a
        // success.
        const { status } = await room.fetch('/api/v1/call', { method: 'POST', headers, body })
        // Cut to 60 characters, since some wrong texts run to more than a million.
        if (status >= 500) faults.push(`${name} ${field} ${JSON.stringify(wrong).slice(0, 60)}`)
      }
    }
  }
  expect(faults).toEqual([])
}, 240_000)

/**
 * Joins a session as the person and returns the token that suits the function: the session's own
 * for the `run` realm, otherwise the person's sign-in token, after the session has been left.
 */
async function signInOf(room: Room, person: TestMember, asRun: boolean): Promise<{ token: string }> {
  const session = await joinSession(room, person)
  if (!asRun) await session.call('joined.leave')
  return { token: asRun ? session.token : session.signInToken }
}

/** Each fits the validator's type, or it would get no further than the check of types. */
function wrongValuesFor(validator: GenericValidator, ids: Ids): unknown[] {
  switch (validator.kind) {
    case 'string':
      return WRONG_TEXTS
    case 'float64':
      return WRONG_NUMBERS
    case 'any':
      // Values that `any` lets through by type: deep nesting, a `$bytes` wrapper holding a number,
      // a field name outside ASCII, and the longest text.
      return ['DEEP', { $bytes: 1 }, { é: 1 }, WRONG_TEXTS.at(-1)]
    case 'array':
      return [Array(9_000).fill(0), ...wrongValuesFor(validator.element, ids).map((item) => [item])]
    case 'record':
      return [{ $key: '' }, ...wrongValuesFor(validator.value, ids).map((key) => ({ key }))]
    case 'union':
      // Every member contributes its wrong values, unlike in `sampleOf`, where the first member
      // stands for the union.
      return validator.members.flatMap((member) => wrongValuesFor(member, ids))
    case 'object':
      // Spoils one field at a time and fills the other required ones with samples. An object with
      // one string and one number gives eight values, four for each field. Where `numItems` marks
      // paging options, the cursor is set to null, but before the wrong value, so that the cursor
      // can itself be the wrong field.
      return Object.entries(validator.fields).flatMap(([name, field]) =>
        wrongValuesFor(field, ids).map((wrong) => ({
          ...sampleOfFields(validator.fields, ids),
          ...('numItems' in validator.fields && { cursor: null }),
          [name]: wrong,
        })),
      )
    default:
      // Ids, literals and booleans have no list of their own and get the deep arrays, so no field
      // goes untried.
      return ['DEEP']
  }
}

/** Written straight into the tables, since no service runs here. */
function seedBrowser(room: Room, { memberId }: TestMember, channelId: Id<'channels'>): Promise<Ids> {
  // The team is read from the member's row, so the browser and the saved login belong to the same
  // team as the channel. The ids come back under their table names, ready to spread into an `Ids`.
  return room.run(async ({ db }) => {
    const place = { teamId: (await db.get(memberId))?.teamId ?? expect.fail(), channelId }
    const control = { startedBy: memberId, driver: memberId, access: 'open', status: 'live' } as const
    return {
      browsers: await db.insert('browsers', { ...place, ...control, idleMinutes: 1, longestMinutes: 10, createdAt: 0 }),
      savedLogins: await db.insert('savedLogins', {
        ...place,
        name: 'shell',
        keep: '1d',
        savedBy: memberId,
        wiped: false,
      }),
    }
  })
}

/** Gives a team one row of each kind that a function takes an id of. */
async function furnish(room: Room, admin: TestMember, other: TestMember): Promise<Ids> {
  // The steps follow what the rows depend on: a run needs a paired machine, a comment needs a
  // file, and a Space must be found and shared before it takes an action. `admin` does most of the
  // work; `other` is there to ask for things that wait for an answer.
  const machine = await pairMachine(room, admin)
  const { machineId } = machine
  const channelId = await admin.mutation(api.channels.createPrivate, { name: 'board', memberIds: [] })
  const { uploadId, storageId } = await uploadTo(room, await admin.mutation(api.messages.attachUrl, {}), 'a.txt')
  const taskId = await admin.mutation(api.tasks.create, { title: 'Plan' })
  const { runId, terminalId } = await machine.start(admin, { access: 'drive' })
  const { agentId, keyId, secret } = await addAgentWithKey(room, admin, 'Scout', ['zozu.read'])
  // Subscribing calls back to the address given, so a callback server has to be listening first.
  const subscribed = await askMcp(room, secret, 'events/subscribe', (await serveCallback()).wish())
  await room.advance(0)
  const projectId = await admin.mutation(api.projects.create, { name: 'Launch', repos: [] })
  const { fileId } = await admin.mutation(api.files.save, { projectId, name: 'shell.md', content: 'shell' })
  const { commentId } = await admin.mutation(api.comments.add, { fileId, body: 'Why?', pin: { kind: 'file' } })
  // Asked for by `other`, since the admin started the run. The two ids are read back through the
  // admin's lists at the end.
  await other.mutation(api.terminals.requestWheel, { terminalId })
  await other.mutation(api.terminals.suggest, { terminalId, command: 'ls' })
  await machine.send({ type: 'spaces_found', spaces: [{ spaceRef: 'local:a', name: 'A' }] })
  const { spaceId } = await admin.mutation(api.spaces.share, { machineId, spaceRef: 'local:a', access: 'open' })
  await machine.send({ type: 'space_shared', spaceId, access: 'open', gateway: [] })
  const { actionId } = await admin.mutation(api.spaces.act, { spaceId, action: { kind: 'screenshot' } })
  const { callId, participationId, proposalIds } = await callWithNotes(room, admin, channelId, [{ title: 'Ship' }])
  // Keys must match the table names in the validators exactly, `_storage` being Convex's own table
  // of files. The member is `other`, not the admin who makes the calls.
  return {
    ...{ calls: callId, callJoins: participationId, callProposals: proposalIds[0] },
    ...{ machines: machineId, channels: channelId, uploads: uploadId, _storage: storageId, tasks: taskId },
    ...{ runs: runId, terminals: terminalId, agents: agentId, agentKeys: keyId, members: other.memberId },
    messages: await admin.mutation(api.messages.post, { channelId, body: 'shell' }),
    ...{ spaces: spaceId, spaceActions: actionId },
    ...{ projects: projectId, files: fileId, comments: commentId },
    invites: (await admin.mutation(api.invites.create, { email: 'x@example.com', role: 'member', sendEmail: false }))
      .inviteId,
    profiles: (await admin.mutation(api.profiles.create, { machineId, name: 'Mine', keepForMs: 1000 })).profileId,
    eventSubscriptions: subscribed.result.id,
    ...(await seedBrowser(room, admin, channelId)),
    ...(await seedGitHub(room, admin.memberId)),
    connectors: await room.run(async ({ db }) => {
      // A connector belongs to a person and not to a membership, so the person's id is fetched
      // from the member's row.
      const personId = (await db.get(admin.memberId))?.personId ?? expect.fail()
      return db.insert('connectors', {
        personId,
        clientId: 'c',
        label: 'C',
        status: 'pending',
        createdAt: 0,
        lastSeenAt: 0,
      })
    }),
    threadMessages: await room.run(({ db }) =>
      db.insert('threadMessages', { runId, at: 0, by: admin.memberId, text: 'shell', status: 'failed' }),
    ),
    wheelRequests: (await admin.query(api.terminals.wheelRequests, { terminalId }))[0]?.requestId,
    suggestions: (await admin.query(api.terminals.suggestions, { terminalId }))[0]?.suggestionId,
  }
}

/**
 * Rows are grouped by table in the order of `TABLES`, so two snapshots can be compared by
 * position.
 */
function everyRow(room: Room) {
  return room.run((ctx) => Promise.all(TABLES.map((table) => ctx.db.query(table).collect())))
}

/**
 * Builds arguments for a set of fields, leaving optional ones out unless `withOptional` is set;
 * nested objects follow the same choice.
 */
function sampleOfFields(fields: PropertyValidators, ids: Ids, withOptional = false) {
  // `isOptional` holds a word and not a boolean, so it has to be compared with `'required'`.
  const wanted = Object.entries(fields).filter(([, field]) => withOptional || field.isOptional === 'required')
  return Object.fromEntries(wanted.map(([name, field]) => [name, sampleOf(field, ids, withOptional)]))
}

/**
 * Returns one value that fits the validator, recursing into arrays, objects and unions, with ids
 * taken from `ids`.
 */
function sampleOf(validator: GenericValidator | undefined, ids: Ids, withOptional: boolean): unknown {
  switch (validator?.kind) {
    case 'id':
      // Failing here tells whoever adds a function with an id of a new table to give `furnish` a
      // row of it.
      return ids[validator.tableName] ?? expect.fail(`Furnish the teams with a row of ${validator.tableName}.`)
    case 'array':
      return [sampleOf(validator.element, ids, withOptional)]
    case 'object':
      return sampleOfFields(validator.fields, ids, withOptional)
    case 'union':
      // The first member stands for the whole union, so its order decides which branch a sampled
      // call takes.
      return sampleOf(validator.members[0], ids, withOptional)
    case 'literal':
      return validator.value
    case 'float64':
      return 1
    case 'boolean':
      return true
    default:
      // Also the name of a harness, so that a start gets as far as its ids.
      return 'shell'
  }
}
