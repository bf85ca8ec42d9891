import { type GuardedStorage, localStore, sessionStore } from './storage'

const NAME = 'varlo.unsaved'
const TABLE = 'texts'
const WINDOW = 'varlo.window'
// After a reload the page before still holds its lock for some milliseconds.
const RELOAD_MS = 1000

let opening: Promise<UnsavedTexts> | undefined
let opened: UnsavedTexts | undefined

/** What people wrote or drew here and the room doesn't have yet. `localStorage` would lose its last seconds in a power cut. */
export function openUnsavedTexts(): Promise<UnsavedTexts> {
  opening ??= load().then((texts) => {
    opened = texts
    return texts
  })
  return opening
}

/** Once they are read. */
export function openedUnsavedTexts(): UnsavedTexts | undefined {
  return opened
}

/** The texts of this window. */
export class UnsavedTexts {
  private readonly changed = new Set<string>()
  private isWriting = false

  /** Without a database it all lies in local storage. */
  constructor(
    private readonly texts: Map<string, string>,
    private readonly kept?: WindowTable,
  ) {}

  /** The next person who signs in on this computer gets none of it. */
  of(memberId: string): GuardedStorage {
    const own = (key: string) => `${memberId} ${key}`
    return {
      // Earlier builds kept these texts in local storage, and noted no person.
      read: (key) => this.texts.get(own(key)) ?? localStore.read(own(key)) ?? localStore.read(key),
      write: (key, text) => {
        this.put(own(key), text)
        localStore.remove(key)
      },
      remove: (key) => {
        this.put(own(key))
        localStore.remove(key)
      },
    }
  }

  private put(key: string, text?: string): void {
    // Left there by a start without a database, it would come back after its text was sent.
    if (this.kept) localStore.remove(key)
    if (this.kept && this.texts.get(key) === text) return
    if (text === undefined) this.texts.delete(key)
    else this.texts.set(key, text)
    if (this.kept) {
      this.changed.add(key)
      this.persist(this.kept)
    } else if (text === undefined) localStore.remove(key)
    else localStore.write(key, text)
  }

  /** One write at a time: of a text that changes at each key, only the newest matters. */
  private persist({ database, windowName }: WindowTable): void {
    if (this.isWriting || this.changed.size === 0) return
    try {
      const writing = database.transaction(TABLE, 'readwrite', { durability: 'strict' })
      const table = writing.objectStore(TABLE)
      for (const key of this.changed) {
        const text = this.texts.get(key)
        if (text === undefined) table.delete([windowName, key])
        else table.put(text, [windowName, key])
      }
      this.changed.clear()
      this.isWriting = true
      const goOn = () => {
        this.isWriting = false
        this.persist({ database, windowName })
      }
      writing.oncomplete = goOn
      writing.onabort = goOn
      writing.commit()
    } catch {
      // The browser has closed the database. The editors go on from memory.
    }
  }
}

/** Each window writes under its own name: another one with the same box open neither loses its words nor gets them twice. */
interface WindowTable {
  database: IDBDatabase
  windowName: string
}

async function load(): Promise<UnsavedTexts> {
  try {
    const asked = indexedDB.open(NAME, 1)
    asked.onupgradeneeded = () => asked.result.createObjectStore(TABLE)
    const database = await answerOf(asked)
    const before = sessionStore.read(WINDOW)
    if (before && (await takeName(before, { signal: AbortSignal.timeout(RELOAD_MS) }))) {
      return new UnsavedTexts(await textsOf(database, before), { database, windowName: before })
    }
    // Later windows sort behind earlier ones.
    const windowName = `${Date.now().toString(36)}-${crypto.randomUUID()}`
    await takeName(windowName)
    const texts = await takeOver(database, windowName)
    sessionStore.write(WINDOW, windowName)
    return new UnsavedTexts(texts, { database, windowName })
  } catch {
    return new UnsavedTexts(new Map())
  }
}

/** For as long as the page is there. Answers whether it was to be had: a copied window names the one it was copied from. */
function takeName(name: string, options: LockOptions = {}): Promise<boolean> {
  return new Promise((resolve) => {
    const keep = () => new Promise<never>(() => resolve(true))
    navigator.locks.request(`${WINDOW} ${name}`, options, keep).catch(() => resolve(false))
  })
}

async function textsOf(database: IDBDatabase, windowName: string): Promise<Map<string, string>> {
  const table = database.transaction(TABLE).objectStore(TABLE)
  const own = IDBKeyRange.bound([windowName], [windowName, []])
  const [places, texts] = await Promise.all([answerOf(table.getAllKeys(own)), answerOf(table.getAll(own))])
  return new Map(places.map((place, index) => [placeOf(place).key, String(texts[index])]))
}

/** What windows left that are gone. Where two of them wrote in one box, the earlier text waits for its turn. */
async function takeOver(database: IDBDatabase, windowName: string): Promise<Map<string, string>> {
  const taken = new Map<string, string>()
  const kept = await answerOf(database.transaction(TABLE).objectStore(TABLE).getAllKeys())
  const names = [...new Set(kept.map((place) => placeOf(place).windowName))]
  const areGone = await Promise.all(names.map(isGone))
  const gone = names.filter((_, index) => areGone[index])
  if (gone.length === 0) return taken

  const table = database.transaction(TABLE, 'readwrite').objectStore(TABLE)
  // Read anew, since another window may have started, too.
  const [places, texts] = await Promise.all([answerOf(table.getAllKeys()), answerOf(table.getAll())])
  for (const [index, place] of [...places.entries()].reverse()) {
    const { windowName: from, key } = placeOf(place)
    if (!gone.includes(from) || taken.has(key)) continue
    const text = String(texts[index])
    taken.set(key, text)
    table.delete(place)
    table.put(text, [windowName, key])
  }
  return taken
}

/** Earlier builds named no window. */
function placeOf(place: IDBValidKey): { windowName: string; key: string } {
  const [windowName, key] = Array.isArray(place) ? place : ['', place]
  return { windowName: String(windowName), key: String(key) }
}

async function isGone(name: string): Promise<boolean> {
  return name === '' || navigator.locks.request(`${WINDOW} ${name}`, { ifAvailable: true }, (lock) => lock !== null)
}

function answerOf<Result>(request: IDBRequest<Result>): Promise<Result> {
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result)
    request.onerror = () => reject(request.error)
  })
}
