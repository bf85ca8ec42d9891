/*
 * Names the types of what the backend's functions answer, each derived from the function itself. A
 * changed field in the backend thus shows up as a type error wherever the window reads it.
 * `[number]` takes one entry of a list, and `['page'][number]` one entry of a paged answer.
 * `NonNullable` takes null and undefined off, so code has to rule these out before it holds such a
 * record. All of it is types, and nothing remains at run time.
 */
import type { api } from '@varlo/backend/api'
import type { FunctionReturnType } from 'convex/server'

// The room's records as its functions answer them, so that no field is written down twice.

export type Team = FunctionReturnType<typeof api.teams.mine>[number]
export type Member = FunctionReturnType<typeof api.teams.members>[number]
export type TeamId = Team['teamId']
export type MemberId = Member['memberId']
export type TeamInvite = FunctionReturnType<typeof api.invites.list>[number]
export type InvitePreview = FunctionReturnType<typeof api.invites.preview>
export type Vell = NonNullable<FunctionReturnType<typeof api.members.vell>>
export type RosterEntry = FunctionReturnType<typeof api.teams.roster>[number]

/**
 * A member's `agentId` without null or undefined: check the field before you pass it on as this.
 */
export type AgentId = NonNullable<Member['agentId']>
export type AgentKey = FunctionReturnType<typeof api.agents.keys>[number]
export type A2aEndpointRecord = NonNullable<FunctionReturnType<typeof api.a2a.get>>
export type Connector = FunctionReturnType<typeof api.connectors.list>[number]
export type McpEventsSubscription = FunctionReturnType<typeof api.connectors.subscriptions>[number]

/** What of a channel or direct message no post and no read mark changes. */
export type Conversation = FunctionReturnType<typeof api.channels.conversations>[number]
/** How far the person has read in one. */
export type Reading = FunctionReturnType<typeof api.channels.unread>[number]
/**
 * Needs the fields of two separate queries, so whoever builds one has to join the answers for the
 * same channel.
 */
export type Channel = Conversation & Reading
export type Message = NonNullable<FunctionReturnType<typeof api.messages.get>>
export type ChannelId = Channel['channelId']
export type MessageId = Message['messageId']
/**
 * The whole answer around a message, not one entry of it.
 */
export type Stretch = NonNullable<FunctionReturnType<typeof api.messages.around>>
export type UnreadThread = FunctionReturnType<typeof api.messages.unreadThreads>['page'][number]
export type SearchResult = FunctionReturnType<typeof api.messages.search>['results'][number]
export type MessageAttachment = Message['attachments'][number]
/**
 * Taken off in two steps: `a2a` has to be there before its `proposal` can be looked up, and the
 * proposal may be missing too.
 */
export type ThreadProposal = NonNullable<NonNullable<Message['a2a']>['proposal']>
export type Delivery = NonNullable<Message['deliveries']>[number]

/**
 * Taken as the function answers it, without `NonNullable`: `PairId` below can read its field
 * directly.
 */
export type Pair = FunctionReturnType<typeof api.pairs.get>
export type PairId = Pair['pairId']
export type PairMessage = FunctionReturnType<typeof api.pairs.messagesPage>['page'][number]

export type LiveCall = FunctionReturnType<typeof api.calls.live>[number]
export type CallParticipant = LiveCall['participants'][number]
export type JoinedCall = FunctionReturnType<typeof api.calls.join>
export type CallRecord = FunctionReturnType<typeof api.calls.list>[number]
export type CallProposal = CallRecord['proposals'][number]

export type Project = FunctionReturnType<typeof api.projects.list>[number]
/**
 * As a row of the board carries it. `TaskRow` stands further down, which is fine for types.
 */
export type Run = TaskRow['runs'][number]
/** With what was said to an outside agent and by it, which lists leave out. */
export type WholeRun = NonNullable<FunctionReturnType<typeof api.runs.get>>
export type A2aRunRecord = NonNullable<WholeRun['a2a']>
export type GivenRun = NonNullable<WholeRun['given']>
/**
 * Reaches back through `A2aRunRecord` and `WholeRun` to `api.runs.get`, so a change to that answer
 * reaches this type as well.
 */
export type Artifact = A2aRunRecord['artifacts'][number]
export type UnfiledRun = FunctionReturnType<typeof api.runs.unfiled>[number]
export type LiveRun = FunctionReturnType<typeof api.runs.live>[number]
/**
 * The whole answer, unlike `LiveRun` above, which is one entry.
 */
export type RunMessageList = FunctionReturnType<typeof api.runs.inbox>
export type TaskDetail = NonNullable<FunctionReturnType<typeof api.tasks.get>>
export type TaskRow = FunctionReturnType<typeof api.tasks.boardPaged>['page'][number]
export type TaskChoice = FunctionReturnType<typeof api.tasks.openChoices>[number]
export type Machine = FunctionReturnType<typeof api.machines.list>[number]
/** Without what runs there, so that a run's start leaves its readers alone. */
export type LinkedMachine = FunctionReturnType<typeof api.machines.linked>[number]
export type CloudSettings = FunctionReturnType<typeof api.cloudMachines.settings>
export type GitHubAccounts = FunctionReturnType<typeof api.github.accounts>
export type GitHubAccount = GitHubAccounts['accounts'][number]
export type GitHubConnect = FunctionReturnType<typeof api.github.connects>[number]
/**
 * Comes from a connect under way, so it needn't have the fields of a `GitHubAccount`.
 */
export type OfferedAccount = GitHubConnect['accounts'][number]
export type CommandLineSignIn = FunctionReturnType<typeof api.people.signIns>[number]
export type Profile = FunctionReturnType<typeof api.profiles.mine>[number]
export type SharedTerminal = FunctionReturnType<typeof api.terminals.get>
export type TerminalOutputPage = FunctionReturnType<typeof api.terminals.output>

export type InboxLists = FunctionReturnType<typeof api.inbox.get>
/**
 * Read off the `needsYou` list. Rows of another list fit only as far as their fields agree.
 */
export type InboxRow = InboxLists['needsYou'][number]
/**
 * Keeps only those shapes of the answer that have a `messageId`. This narrows the type and not the
 * list, so readers must still filter the entries themselves.
 */
export type AddressedAlert = Extract<FunctionReturnType<typeof api.messages.addressed>[number], { messageId: string }>
export type ListedTerminal = FunctionReturnType<typeof api.terminals.list>[number]
/**
 * Has no channel. `ControlRequest` adds `channelId?: undefined` to it, so that code can read
 * `channelId` on either kind and tell them apart by it.
 */
type RunRequest = FunctionReturnType<typeof api.runs.wheelRequests>[number]
/**
 * The query's answer is joined with a `title` here, which whoever builds the request must supply.
 */
type BrowserRequest = FunctionReturnType<typeof api.browsers.controlRequests>[number] & { title: string }
/** Someone asks the member for control of a run's screen, or of the shared browser in a conversation. */
export type ControlRequest = (RunRequest & { channelId?: undefined }) | BrowserRequest
export type DrivenTerminal = FunctionReturnType<typeof api.terminals.driven>[number]
/**
 * For a terminal. The requests for a run come from `api.runs.wheelRequests` and are part of
 * `ControlRequest`.
 */
export type WheelRequest = FunctionReturnType<typeof api.terminals.wheelRequests>[number]
export type TerminalSuggestion = FunctionReturnType<typeof api.terminals.suggestions>[number]

export type ProjectFile = NonNullable<FunctionReturnType<typeof api.files.get>>
export type FileId = ProjectFile['fileId']
/**
 * What a task's detail tells of a file, which may differ from the `ProjectFile` that
 * `api.files.get` answers.
 */
export type LinkedFile = TaskDetail['projectFiles'][number]
export type CommentThread = FunctionReturnType<typeof api.comments.list>[number]
export type CommentPin = CommentThread['pin']

export type AgentThread = FunctionReturnType<typeof api.threads.get>
export type ShownThreadItem = FunctionReturnType<typeof api.threads.items>['page'][number]

export type SharedSpace = NonNullable<FunctionReturnType<typeof api.spaces.get>>
export type SpaceGrant = NonNullable<FunctionReturnType<typeof api.spaces.myView>>
export type SpaceSuggestion = FunctionReturnType<typeof api.spaces.suggestions>[number]
export type SpaceActionRow = FunctionReturnType<typeof api.spaces.actions>[number]
