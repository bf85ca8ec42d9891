/** Electron's `fetch` is the browser's, and knows more than Node's. */
interface RequestInit {
  cache?: 'no-store'
}
