import type { ComponentProps } from 'react'
import { onFirstClick } from '../../components/doubleClick'
import { Row } from '../../components/Row'
import { useNav, usePlace } from '../../lib/navigation/nav'
import { type Route, sameRoute } from '../../lib/navigation/routes'

/** A row that leads to a place, and is marked while the person is there. */
export function PlaceRow({ to, ...row }: ComponentProps<typeof Row> & { to: Route }) {
  const nav = useNav()
  const { route } = usePlace()
  return <Row {...row} current={sameRoute(route, to)} onClick={onFirstClick(() => nav.go(to))} />
}
