import { Button, type ButtonProps } from '../Button'

/** "Cancel", then the primary button that the other properties describe. */
export function DialogButtons({ onCancel, ...primary }: ButtonProps & { onCancel: () => void }) {
  return (
    <>
      <Button variant="quiet" onClick={onCancel}>
        Cancel
      </Button>
      <Button variant="primary" {...primary} />
    </>
  )
}
