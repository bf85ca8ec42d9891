export * from './isRecord'
export * from './refusals'
