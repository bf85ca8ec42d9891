import { homedir } from 'node:os'
import { join } from 'node:path'
import { type Environment, resolveExecutable } from '../platform'
import { CuaCliHost } from './cuaCliHost'
import { SpaceGateway } from './gateway'
import { messageOf } from './spaceHost'
import type { SpacesOption } from './spaceShare'

const DEFAULT_GATEWAY_PORT = 3219
const HIGHEST_PORT = 65_535

/** Nothing on a computer without Cua. */
export function spacesOption(env: Environment = process.env): SpacesOption | undefined {
  // Cua's installer puts it into a folder that the PATH of a desktop app often lacks.
  const installed = join(homedir(), '.local', 'bin', 'cua')
  const executable = env.VARLO_CUA ?? resolveExecutable('cua', env) ?? resolveExecutable(installed, env)
  if (!executable) return undefined
  return {
    host: new CuaCliHost({ executable, env }),
    gateway: new SpaceGateway(gatewayPlace(env)),
    onError: (error) => console.warn(`Spaces: ${messageOf(error)}`),
  }
}

export function gatewayPlace({ VARLO_SPACE_GATEWAY_HOSTS = '', VARLO_SPACE_GATEWAY_PORT = '' }: Environment) {
  const hosts = VARLO_SPACE_GATEWAY_HOSTS.split(',')
    .map((host) => host.trim())
    .filter(Boolean)
  const port = /^\d+$/.test(VARLO_SPACE_GATEWAY_PORT) ? Number(VARLO_SPACE_GATEWAY_PORT) : DEFAULT_GATEWAY_PORT
  return { hosts: hosts.length > 0 ? hosts : undefined, port: port <= HIGHEST_PORT ? port : DEFAULT_GATEWAY_PORT }
}
