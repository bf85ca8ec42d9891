import type { Points } from './pictureCost'

// Decoding and scaling both happen here: in the page, scaling would hold the window.
self.addEventListener('message', async ({ data }: MessageEvent<{ picture: Blob; size: Points }>) => {
  const { picture, size } = data
  try {
    const bitmap = await createImageBitmap(picture, {
      resizeWidth: size.width,
      resizeHeight: size.height,
      resizeQuality: 'medium',
    })
    const canvas = new OffscreenCanvas(bitmap.width, bitmap.height)
    canvas.getContext('2d')?.drawImage(bitmap, 0, 0)
    self.postMessage(await canvas.convertToBlob({ type: 'image/webp', quality: 0.85 }))
  } catch {
    self.postMessage(null)
  }
})
