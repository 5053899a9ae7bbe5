/*
 * Holds the signals behind a window's events and the rules about two of them: a listener can veto
 * a close, and the first frame is told once. Subclasses supply the destruction; nothing here emits
 * `gone` or `boundsChanged`.
 */
import type { VetoableEvent } from './event.ts';
import { allows, Signal } from './signal.ts';
import type { Bounds } from './windows.ts';

/** What a window raises, whatever draws it. */
export abstract class WindowBase {
  readonly gone = new Signal();
  protected readonly boundsChanged = new Signal<Bounds>();
  readonly #firstFrame = new Signal();
  readonly #close = new Signal<VetoableEvent>();
  readonly onBoundsChanged = this.boundsChanged.subscribe;
  readonly onFirstFrame = this.#firstFrame.subscribe;
  readonly onClose = this.#close.subscribe;
  readonly onClosed = this.gone.subscribe;
  #painted = false;

  abstract isDestroyed(): boolean;
  abstract destroy(): void;

  close(): void {
    // A window that is already destroyed asks no listener.
    if (!this.isDestroyed() && allows(this.#close)) this.destroy();
  }

  /** Each later document paints a first frame too. */
  protected framePainted(): void {
    if (this.#painted) return;
    this.#painted = true;
    this.#firstFrame.emit();
  }
}
