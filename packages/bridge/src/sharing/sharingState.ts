/** Whether this computer shares, and who may turn it on again. */
export class SharingState {
  /** Work that began before a stop sees it by this, even when sharing has resumed since. */
  stops = 0
  private state: 'sharing' | 'stopped_by_room' | 'stopped_by_machine' | 'closing' = 'sharing'

  get isOn(): boolean {
    return this.state === 'sharing'
  }

  get isClosing(): boolean {
    return this.state === 'closing'
  }

  /** The room can never turn a stop made on this computer into one that it may lift. */
  stop(by: 'machine' | 'zozu'): void {
    this.stops++
    if (by === 'machine' && !this.isClosing) this.state = 'stopped_by_machine'
    if (by === 'zozu' && this.isOn) this.state = 'stopped_by_room'
  }

  resume(): void {
    if (this.state === 'stopped_by_room') this.state = 'sharing'
  }

  close(): void {
    this.state = 'closing'
  }
}
