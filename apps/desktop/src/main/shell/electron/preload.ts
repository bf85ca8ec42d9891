import { contextBridge, ipcRenderer } from 'electron'
import { buildSurfaces } from '../surfaces'
import { NOTE, PUSH, REQUEST, SURFACES_SWITCH } from './channels'

const described = process.argv.find((argument) => argument.startsWith(SURFACES_SWITCH)) ?? ''
const published = buildSurfaces(JSON.parse(decodeURIComponent(described.slice(SURFACES_SWITCH.length))), {
  request: (channel, args) => ipcRenderer.invoke(REQUEST, { channel, args }),
  note: (channel, args) => ipcRenderer.send(NOTE, { channel, args }),
  onPush: (receive) => ipcRenderer.on(PUSH, (_event, channel, carried) => receive(channel, carried)),
})
for (const [name, members] of published) contextBridge.exposeInMainWorld(name, members)
