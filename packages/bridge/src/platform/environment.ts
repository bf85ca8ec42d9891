export type Environment = Record<string, string | undefined>
export type Platform = NodeJS.Platform

export function envValue(env: Environment, name: string, platform: Platform = process.platform): string | undefined {
  return env[variableName(env, name, platform) ?? name]
}

export function prependPath(env: Environment, folder?: string, platform: Platform = process.platform): Environment {
  if (!folder) return env
  const name = variableName(env, 'PATH', platform) ?? 'Path'
  const before = env[name]
  return { ...env, [name]: before ? `${folder}${pathSeparator(platform)}${before}` : folder }
}

export function pathSeparator(platform: Platform): string {
  return platform === 'win32' ? ';' : ':'
}

/** Windows ignores the case of names, but a copy of its environment no longer does. */
function variableName(env: Environment, name: string, platform: Platform): string | undefined {
  if (platform !== 'win32') return name
  return Object.keys(env).find((key) => key.toUpperCase() === name.toUpperCase())
}
