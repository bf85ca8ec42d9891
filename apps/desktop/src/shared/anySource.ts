/** Stands for every screen and window where the system, or the browser, asks the person itself. */
export const ANY_SOURCE = { id: 'screen:any', name: 'A screen or a window', thumbnail: null, displayId: '' }
