import type { ComponentProps } from 'react'

/** A link that someone else chose. It opens in the system's browser, and only when it leads to a web page. */
export function OutsideLink({ href, ...link }: ComponentProps<'a'> & { href: string }) {
  return <a {...link} href={/^https?:\/\//i.test(href) ? href : undefined} target="_blank" rel="noopener noreferrer" />
}
