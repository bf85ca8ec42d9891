/** Why a message still waits for an agent whose key was never used. */
export const NOT_CONNECTED = 'not_connected'
