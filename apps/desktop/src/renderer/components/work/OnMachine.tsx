/** Ends a sentence with " on studio", or with nothing for a run without a machine. */
export function OnMachine({ machine }: { machine: { name: string } | undefined }) {
  return (
    machine && (
      <>
        {' on '}
        <span className="digits">{machine.name}</span>
      </>
    )
  )
}
