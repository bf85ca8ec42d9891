/** As the browser's pipe takes it. */
export interface Answer {
  responseCode: number
  responseHeaders: { name: string; value: string }[]
  body: string
}

export type Answerer = (address: string) => Promise<Answer>

const FILES_NAMED = /(?:src|href)="(\/[^"]+)"/g

/** Makes the answers for a page and the files that it names, while the browser starts. Each is given only once. */
export function readAhead(page: string, answer: Answerer): Answerer {
  const ready = new Map<string, Promise<Answer>>()

  async function read(address: string): Promise<string> {
    const reading = answer(address)
    ready.set(address, reading)
    return (await reading).body
  }

  async function readAll(): Promise<void> {
    const text = Buffer.from(await read(page), 'base64').toString()
    await Promise.all([...text.matchAll(FILES_NAMED)].map(([, path = '']) => read(new URL(path, page).href)))
  }

  // Whoever asks for a file that can't be read hears of it.
  readAll().catch(() => {})
  return (address) => {
    const reading = ready.get(address)
    ready.delete(address)
    return reading ?? answer(address)
  }
}
