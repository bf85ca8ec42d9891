export type { Person } from '../signIn'
export type { TestCaller, TestWatch } from './testCaller'
export { type HostCaller, startTestHost, type TestHost, type TestHostOptions } from './testHost'
export { openTestRoom, type TestRoom, type TestRoomOptions } from './testRoom'
