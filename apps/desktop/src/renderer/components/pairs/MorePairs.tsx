import { Row } from '../Row'

export function MorePairs({ more }: { more: (() => void) | undefined }) {
  return (
    more && (
      <Row tone="quiet" icon="chevron-down" onClick={more}>
        More Pairs
      </Row>
    )
  )
}
