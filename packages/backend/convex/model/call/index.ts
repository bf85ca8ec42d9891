export { AGENT_KEY_PREFIX, type AgentCredential, type PersonCredential, RUN_TOKEN_PREFIX } from './credentials'
export { chooseMember, requireScope } from './realms'
export { type RefusalCode, refuse } from './refuse'
export * from './wrappers'
