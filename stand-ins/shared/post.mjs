import { once } from 'node:events'
import { request } from 'node:http'

/** Gives the answer as a stream. For a program that ends after one request, `fetch` takes too long to load. */
export async function post(url, body, headers = {}) {
  const [answer] = await once(request(url, { method: 'POST', headers, agent: false }).end(body), 'response')
  return answer
}
