const LOOPBACK_HOSTS = ['127.0.0.1', '[::1]', 'localhost']
const MAX_ADDRESS_LENGTH = 2_000

/** Then agents on the same computer are within its reach. */
export function isLocalRoom(): boolean {
  return process.env.ROOM_IS_LOCAL === '1'
}

/** Whether the room may keep this as an agent's address. Where a name leads is judged at each connection. */
export function isAgentAddress(address: string): boolean {
  if (address.length > MAX_ADDRESS_LENGTH || !URL.canParse(address)) return false
  const { protocol, hostname, username, password } = new URL(address)
  if (username || password) return false
  return protocol === 'https:' || (protocol === 'http:' && isLocalRoom() && isLoopbackHost(hostname))
}

/** Whether an agent at this address can fetch what the room offers. */
export function reachesRoom(address: string): boolean {
  return !isLocalRoom() || isLoopbackHost(new URL(address).hostname)
}

function isLoopbackHost(hostname: string): boolean {
  return LOOPBACK_HOSTS.includes(hostname)
}
