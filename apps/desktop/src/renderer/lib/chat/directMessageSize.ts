interface PickedRun {
  runId: string
  driver: { memberId: string }
  accountable?: { memberId: string } | null
}

/** Counts as the room does: a run brings along its driver and whoever answers for it. */
export function directMessageSize(me: string, memberIds: readonly string[], runs: readonly PickedRun[]): number {
  const behindRuns = runs.flatMap(({ driver, accountable }) => [driver.memberId, (accountable ?? driver).memberId])
  return new Set([me, ...memberIds, ...behindRuns]).size + new Set(runs.map(({ runId }) => runId)).size
}
