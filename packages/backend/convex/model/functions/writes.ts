import type { QueryCtx } from '../../_generated/server'

const WRITERS = ['db', 'storage', 'scheduler', 'runMutation']
const READS = new Set<PropertyKey>(['get', 'query', 'normalizeId', 'getUrl', 'getMetadata'])

/** The same `ctx`, which also tells whether anything was written, deleted or scheduled through it. */
export function notingWrites<Ctx extends QueryCtx>(given: Ctx): { ctx: Ctx; hasWritten: () => boolean } {
  let written = false
  const noting = <Writer extends object>(writer: Writer): Writer =>
    new Proxy(writer, {
      get(target, name) {
        const member: unknown = Reflect.get(target, name)
        return typeof member === 'function' && !READS.has(name) ? noting(member) : member
      },
      apply(target, self, args) {
        written = true
        return Reflect.apply(target as never, self, args)
      },
    })
  const parts = Object.entries(given).map(([name, part]) => [name, WRITERS.includes(name) ? noting(part) : part])
  return { ctx: Object.fromEntries(parts), hasWritten: () => written }
}
