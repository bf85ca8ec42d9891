import { type GuardedStorage, localStore } from './storage'

const NAME = 'varlo.unsaved'
const TABLE = 'texts'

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

export class UnsavedTexts {
  private readonly changed = new Set<string>()
  private isWriting = false

  /** Without a database it all lies in local storage. */
  constructor(
    private readonly texts: Map<string, string>,
    private readonly database?: IDBDatabase,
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
    if (text === undefined) this.texts.delete(key)
    else this.texts.set(key, text)
    if (this.database) {
      this.changed.add(key)
      this.persist(this.database)
    } else if (text === undefined) localStore.remove(key)
    else localStore.write(key, text)
  }

  /** One write at a time: of a text that changes at each key, only the newest matters. */
  private persist(database: IDBDatabase): void {
    if (this.isWriting || this.changed.size === 0) return
    try {
      const writing = database.transaction(TABLE, 'readwrite', { durability: 'strict' })
      const table = writing.objectStore(TABLE)
      for (const key of this.changed) {
        const text = this.texts.get(key)
        if (text === undefined) table.delete(key)
        else table.put(text, key)
      }
      this.changed.clear()
      this.isWriting = true
      const goOn = () => {
        this.isWriting = false
        this.persist(database)
      }
      writing.oncomplete = goOn
      writing.onabort = goOn
      writing.commit()
    } catch {
      // The browser has closed the database. The editors go on from memory.
    }
  }
}

async function load(): Promise<UnsavedTexts> {
  try {
    const asked = indexedDB.open(NAME, 1)
    asked.onupgradeneeded = () => asked.result.createObjectStore(TABLE)
    const database = await answerOf(asked)
    const table = database.transaction(TABLE).objectStore(TABLE)
    const [keys, texts] = await Promise.all([answerOf(table.getAllKeys()), answerOf(table.getAll())])
    return new UnsavedTexts(new Map(keys.map((key, index) => [String(key), String(texts[index])])), database)
  } catch {
    return new UnsavedTexts(new Map())
  }
}

function answerOf<Result>(request: IDBRequest<Result>): Promise<Result> {
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result)
    request.onerror = () => reject(request.error)
  })
}
