// @vitest-environment jsdom
import { render } from '@testing-library/react'
import { expect, it } from 'vitest'
import { PdfFrame } from '../files/PdfFrame'
import { HtmlFrame } from './HtmlFrame'

// Both viewers are held to the same rule: without frames, a notice takes the content's place.
it.each([
  ['a page', <HtmlFrame key="page" html="<h1>Report</h1>" title="Report" />],
  ['a PDF', <PdfFrame key="pdf" data={new ArrayBuffer(1)} title="Report" />],
])('says in a plain browser, which has no origin for frames, that %s needs the app', (_what, shown) => {
  const { container } = render(shown)
  expect(container.textContent).toContain('shows only in the desktop app')
  // Looking for `h1` as well proves that the posted markup was not drawn straight into the app's
  // own document.
  expect(container.querySelector('iframe, h1')).toBeNull()
})
