/** The one part of Node's `process` that a Convex function has: the deployment's settings. */
declare const process: { readonly env: Readonly<Record<string, string | undefined>> }
