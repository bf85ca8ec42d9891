import { v } from 'convex/values'
import { objectSchema } from './inputSchema'
import { refuse } from './refuse'
import type { RoomFunction } from './roomFunction'

export type Registry = ReadonlyMap<string, RoomFunction>

const TEAM_ARGUMENT = { teamId: v.optional(v.id('teams')) }
const TEAM_HELP = { teamId: 'A team id. Needed only by a person who is in several teams.' }

export function gatherFunctions(modules: Record<string, object>): Registry {
  const registry = new Map<string, RoomFunction>()
  for (const [moduleName, module] of Object.entries(modules)) {
    for (const [name, { roomFunction }] of Object.entries<{ roomFunction?: RoomFunction }>({ ...module })) {
      if (roomFunction) registry.set(`${moduleName}.${name}`, roomFunction)
    }
  }
  return registry
}

export function requireFunction(registry: Registry, name: string): RoomFunction {
  return registry.get(name) ?? refuse('not_found', `There's no function ${name}.`)
}

export function catalogue(registry: Registry) {
  return [...registry]
    .filter(([, { unlisted }]) => !unlisted)
    .map(([name, { kind, scope, realm, description, args, help }]) => ({
      name,
      kind,
      scope,
      realm,
      description,
      inputSchema:
        realm === 'team'
          ? objectSchema({ ...args, ...TEAM_ARGUMENT }, { ...help, ...TEAM_HELP })
          : objectSchema(args, help),
    }))
}
