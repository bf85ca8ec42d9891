/** What the room takes in a project's files, their comments and their links from tasks. */

export const MAX_TASK_FILES = 10

// In UTF-16 code units.
export const MAX_QUOTE_LENGTH = 500
export const MAX_CONTEXT_LENGTH = 32
