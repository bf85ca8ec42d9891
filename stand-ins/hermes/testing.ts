import { type Output, startStandIn } from '../testing'

export type HermesEntry = { at: number; sessionId?: string } & (
  | { type: 'gateway' | 'started' }
  | { type: 'typed'; line: string }
  | { type: 'heard'; how: 'steer' | 'submit'; text: string; images: string[] }
  | ({ type: 'ran'; command: string } & Output)
)

/** The gateway of a Hermes home, ready for clients. Its log says what the sessions hear and do. */
export async function startHermesGateway(home: string) {
  const gateway = startStandIn<HermesEntry>('hermes', { cwd: home, env: { HERMES_HOME: home }, args: ['gateway'] })
  await gateway.waitFor('gateway')
  return gateway
}
