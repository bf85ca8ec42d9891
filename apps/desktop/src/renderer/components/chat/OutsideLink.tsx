import type { ComponentProps } from 'react'

/** A link that someone else chose. It opens in the system's browser, and only when it leads to a web page. */
export function OutsideLink({ href, ...link }: ComponentProps<'a'> & { href: string }) {
  if (!/^https?:\/\//i.test(href)) return <span {...link} />
  return <a {...link} href={href} target="_blank" rel="noopener noreferrer" />
}
