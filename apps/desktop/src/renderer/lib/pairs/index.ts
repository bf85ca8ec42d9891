export { type PairList, PairsProvider, usePairs } from './PairsProvider'
export { hasEnded, hasUnread, isAlone, isYou, othersOf, pairTitle } from './pairRules'
export { usePairStartButton } from './pairStartButton'
