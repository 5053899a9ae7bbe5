import type { BrowserViewport } from '../../../lib/types/browser/browser.ts';
import type { View } from '../../../shell/index.ts';
import { Logger } from '../../base/logger.ts';

/** A parked page paints like one that is seen, so only so many do. */
const MAX_PARKED = 6;

/** Keeps the views that are off the screen going, at a real size. */
export class BrowserTabStage {
  /** Oldest first. */
  readonly #parked = new Set<View>();

  /** `spared` is not the one that has to make room. */
  park(view: View, viewport: BrowserViewport, spared?: View): void {
    if (view.isDestroyed()) return;
    if (![viewport.width, viewport.height].every((side) => Number.isFinite(side) && side > 0))
      return Logger.error('Browser tab parked with an unusable viewport:', viewport);
    view.surface.park(viewport);
    this.#parked.delete(view);
    this.#parked.add(view);
    for (const other of this.#parked) if (other.surface.state !== 'parked') this.#parked.delete(other);
    const surplus = [...this.#parked].filter((other) => other !== view && other !== spared);
    for (const other of surplus.slice(0, Math.max(0, this.#parked.size - MAX_PARKED))) this.release(other);
  }

  /** The view goes on loading and running, but paints nothing until it is parked or shown again. */
  release(view: View): void {
    if (this.#parked.delete(view) && view.surface.state === 'parked') view.surface.release();
  }
}
