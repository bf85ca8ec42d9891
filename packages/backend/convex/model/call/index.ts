export { AGENT_KEY_PREFIX, type AgentCredential, type PersonCredential, RUN_TOKEN_PREFIX } from './credentials'
export { chooseMember } from './realms'
export { type RefusalCode, refuse } from './refuse'
export * from './wrappers'
