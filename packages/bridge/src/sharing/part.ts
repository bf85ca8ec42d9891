import type { MachineLimits } from '@varlo/protocol'

/**
 * The steps of the bridge's life. A part has those that concern it, and gets each in its turn in `Bridge.parts`. A
 * promise that it gives is waited for before the next part begins, except at a stop and at the close.
 */
export interface BridgePart {
  /** Reads what was saved, before the room hears of this bridge. A failure fails the start. */
  load?(): unknown
  /** The room has answered the registration, and its messages still wait. A failure fails the start. */
  start?(): unknown
  /** Sharing is off already. Nothing may wait here, and a stop may follow a stop. */
  stopSharing?(): void
  resumeSharing?(): unknown
  /** Lowers what is more open than the limits allow. This step alone goes through the parts backwards. */
  limitsChanged?(limits: MachineLimits): unknown
  /** After a stop: forgets all that belongs to the pairing. */
  unlink?(): unknown
  /** Ends everything at once. The bridge waits a short while for the last work that this gives, and ignores its failure. */
  close?(): unknown
}
