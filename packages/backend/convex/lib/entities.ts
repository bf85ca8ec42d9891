const ENTITIES = new Map([
  ['amp', '&'],
  ['lt', '<'],
  ['gt', '>'],
  ['quot', '"'],
  ['apos', "'"],
  ['nbsp', ' '],
  ['ndash', '–'],
  ['mdash', '—'],
  ['hellip', '…'],
  ['lsquo', '‘'],
  ['rsquo', '’'],
  ['ldquo', '“'],
  ['rdquo', '”'],
  ['copy', '©'],
  ['reg', '®'],
  ['trade', '™'],
  ['times', '×'],
  ['middot', '·'],
  ['larr', '←'],
  ['rarr', '→'],
])

/** An entity that the table lacks stays as it is written, unless `unknown` says otherwise. */
export function decodeEntities(text: string, unknown = (entity: string) => entity): string {
  return text.replace(/&(?:#(\d{1,7}|x[\da-f]{1,6})|([a-z][a-z\d]{1,30}));/gi, (entity, number?: string, name = '') => {
    if (number === undefined) return ENTITIES.get(name) ?? unknown(entity)
    const codePoint = Number(`0${number}`)
    const isCharacter = codePoint > 0 && codePoint <= 0x10ffff && (codePoint < 0xd800 || codePoint > 0xdfff)
    return isCharacter ? String.fromCodePoint(codePoint) : entity
  })
}
