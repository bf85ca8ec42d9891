// What an embed address serves. The published client loads it as a module, and the two talk in messages.
export default function show(root, embedUrl, tell) {
  const page = document.createElement('button')
  page.style.cssText = 'width: 100%; height: 100%; border: 0; font: 18px sans-serif; color: #222; background: #f6f4ef'
  root.append(page)
  let socket

  function connect(userdata) {
    socket = new WebSocket(embedUrl.replace(/^http/, 'ws'))
    socket.onopen = () => socket.send(JSON.stringify({ userdata }))
    socket.onmessage = ({ data }) => {
      const message = JSON.parse(data)
      if (message.type === 'page') page.textContent = message.data
      else tell(message)
    }
  }

  // Like the real one it sends all input: the service decides whose counts.
  page.onclick = () => socket?.send(JSON.stringify({ click: true }))
  return {
    handleMessage({ type, data }) {
      if (type === 'webhook_auth') connect(data.webhookUserdata)
      if (type === 'volume') page.dataset.volume = data
    },
    destroy: () => socket?.close(),
  }
}
