// What may leave the computer in an error report or stand in a log. The window imports this too: no Node here.
export * from './environment'
export * from './messageFrames'
export * from './redact'
export * from './safeMessage'
export * from './scrubEvent'
export * from './scrubPaths'
