/*
 * Mounts the samples, and does nothing if the page has no root element.
 */
import { createRoot } from 'react-dom/client'
import '../styles/index.css'
import { Samples } from './Samples'

const root = document.getElementById('root')
if (root) createRoot(root).render(<Samples />)
