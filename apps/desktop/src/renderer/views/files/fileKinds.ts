import type { IconName } from '../../components/Icon'
import type { ProjectFile } from '../../lib/room/records'

const KB = 1024
const MB = 1024 * KB
const CLICK = { pinBy: 'click', hint: 'Click to place a comment.' } as const

export const UPLOAD_ACCEPT = '.pdf,.png,.jpg,.jpeg,.gif,.webp'

export interface FileKind {
  icon: IconName
  label: string
  /** How a comment is pinned to a place in it. */
  pinBy: 'select' | 'click' | 'none'
  hint: string
}

export const KIND: Record<ProjectFile['format'], FileKind> = {
  markdown: { icon: 'doc', label: 'Doc', pinBy: 'select', hint: 'Select text to comment.' },
  html: { icon: 'file', label: 'HTML page', pinBy: 'none', hint: '' },
  pdf: { icon: 'pdf', label: 'PDF', ...CLICK },
  image: { icon: 'image', label: 'Image', ...CLICK },
  canvas: { icon: 'canvas', label: 'Canvas', ...CLICK },
}

export const NEW_KINDS = [
  { format: 'markdown', extension: '.md', name: 'notes', help: 'Markdown document editable by people and agents.' },
  {
    format: 'canvas',
    extension: '.excalidraw',
    name: 'sketch',
    help: 'Shapes, arrows and text that people and agents draw on together.',
  },
  { format: 'html', extension: '.html', name: 'page', help: 'Sandboxed HTML page.' },
] as const

export function baseName(typed: string): string {
  return typed.trim().replace(/\.(md|markdown|excalidraw|html?)$/i, '')
}

export function sizeText(bytes: number): string {
  return bytes >= MB ? `${(bytes / MB).toFixed(1)} MB` : `${Math.max(1, Math.round(bytes / KB))} KB`
}
