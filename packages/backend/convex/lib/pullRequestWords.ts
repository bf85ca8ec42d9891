/** Whoever connects a GitHub account reads first that the team sees this too, wherever they are asked. */
export const SEEN_OF_PULL_REQUESTS = 'the titles, states, reviews and checks of their pull requests'
