/*
 * Shows who is driving a shared screen and what an agent may do there. Picking a mode in
 * ModeOptions updates the first ModeChip, while the other two chips have fixed modes to show a
 * lowered and a pending one.
 */
import type { RuntimeMode } from '@varlo/protocol'
import { useState } from 'react'
import { DriverPill } from '../components/work/DriverPill'
import { ModeChip, ModeOptions } from '../components/work/RunMode'
import { Watching } from '../components/work/Watching'
import { LineUp, Piece } from './Piece'

const PEOPLE = ['Maya Lindqvist', 'Priya Raman', 'Wen Li', 'Jonas Okafor'].map((name) => ({
  memberId: name,
  name,
  kind: 'person' as const,
}))
/**
 * Equals the memberId of PEOPLE[0], so the first pill shows the reader driving and the second
 * someone else. The third has no driver.
 */
const ME = 'Maya Lindqvist'

export function Work() {
  const [mode, setMode] = useState<RuntimeMode>('approval-required')
  return (
    <>
      <Piece title="The head of a shared screen">
        <LineUp>
          <DriverPill driver={PEOPLE[0]} me={ME} />
          <DriverPill driver={PEOPLE[1]} me={ME} />
          <DriverPill me={ME} ended="didnt_start" />
          <Watching watching={PEOPLE} me={ME} driverId={ME} />
        </LineUp>
      </Piece>
      <Piece title="Permission modes">
        <ModeOptions label="What the agent may do" value={mode} cap="auto" machineName="Studio" onPick={setMode} />
        <LineUp>
          <ModeChip mode={mode} />
          <ModeChip mode="auto" loweredFrom="full-access" />
          <ModeChip mode="full-access" pending="auto" />
        </LineUp>
      </Piece>
    </>
  )
}
