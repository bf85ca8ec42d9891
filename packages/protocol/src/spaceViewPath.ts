const VIEW_PATH = /^\/v\/[\w-]{16,64}\/viewer(\/[\w-]+(\.[\w-]+)*)*\/?(\?[^#\s]*)?$/

/**
 * Whether this is where a gateway serves a view's page, and nothing else. A window asks for whatever address a machine
 * names, on its own computer too, so no dots may lead out of the view.
 */
export function isSpaceViewPath(path: string): boolean {
  return VIEW_PATH.test(path)
}
