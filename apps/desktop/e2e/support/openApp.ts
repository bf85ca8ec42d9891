import { startTestHost, type TestHost, type TestHostOptions } from '@varlo/room-host/testing'
import { onTestFinished } from 'vitest'
import type { Person } from '../../src/shared/signIn'
import { Computer, type ComputerOptions } from './computer'
import { TestApp } from './testApp'

/** For `env`: a page that leaves the desktop interface alone, so that the test is its only caller. */
export const SILENT_PAGE = { VARLO_START_PATH: '/pdf-frame.html' }

export interface AppOptions extends ComputerOptions {
  /** Opens signed in as this person. */
  person?: Person
  args?: string[]
}

/** Opens the app on a fresh computer. Everything ends with the test. */
export async function openApp({ person, args, ...options }: AppOptions = {}): Promise<TestApp> {
  const app = new TestApp(freshComputer(options))
  await app.start(args)
  if (person) await app.signIn(person)
  return app
}

/** A real room that ends with the test. */
export async function openHost(options?: TestHostOptions): Promise<TestHost> {
  const host = await startTestHost(options)
  onTestFinished(() => host.stop())
  return host
}

export function freshComputer(options?: ComputerOptions): Computer {
  const computer = new Computer(options)
  onTestFinished(() => computer.close())
  return computer
}
