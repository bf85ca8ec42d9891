import { readFileSync } from 'node:fs'
import type { Banner } from '../desktopShell'
import { closeBannerScript, type ShellWorldEvent, showBannerScript } from './shellWorld'

type BannerEvent = Extract<ShellWorldEvent, { id: string }>

export class ChromiumBanners {
  private readonly shown = new Map<string, Banner>()

  constructor(private readonly runInShellWorld: (script: string) => Promise<unknown>) {}

  show(banner: Banner): () => void {
    this.shown.set(banner.id, banner)
    const showing = this.display(banner).catch((error) => {
      this.shown.delete(banner.id)
      banner.onFailure?.(String(error))
    })
    return () => {
      this.shown.delete(banner.id)
      showing.then(() => this.runInShellWorld(closeBannerScript(banner.id))).catch(() => {})
    }
  }

  take({ type, id, action }: BannerEvent): void {
    const banner = this.shown.get(id)
    this.shown.delete(id)
    if (type === 'notificationclose') banner?.onClose?.()
    else banner?.onClick?.(action ? Number(action) : undefined)
  }

  private async display({ id, title, subtitle, body, silent, buttons, iconFile }: Banner): Promise<void> {
    const icon = iconFile && `data:image/png;base64,${readFileSync(iconFile, 'base64')}`
    const text = subtitle ? `${subtitle}\n${body}` : body
    await this.runInShellWorld(showBannerScript({ id, title, body: text, silent, buttons, icon }))
  }
}
