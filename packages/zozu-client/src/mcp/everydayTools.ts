/**
 * What an agent needs from day to day, as `VARLO_MCP_TOOLS` takes it. Some harnesses send all tools with each request,
 * and those of the whole catalogue cost tens of thousands of tokens.
 */
export const EVERYDAY_TOOLS = [
  'members.me',
  'people.me',
  'teams.members',
  'channels.list',
  'channels.openDirect',
  'messages.list',
  'messages.get',
  'messages.replies',
  'messages.addressed',
  'messages.post',
  'tasks.board',
  'tasks.get',
  'tasks.create',
  'tasks.keepRun',
  'machines.list',
  'runs.start',
  'runs.get',
  'runs.stop',
  'runs.report',
  'terminals.read',
  'inbox.get',
].join(',')
