import { setTimeout as pause } from 'node:timers/promises';
import type { View, ViewFrame } from '../../../shell/index.ts';
import { Logger } from '../../base/logger.ts';

/** No script of the page can see or call what lives here. */
const RELAY_WORLD = 'browser-relay';
const MAX_QUEUED_REPORTS = 16;
const MAX_ARM_FAILURES = 3;
const REARM_DELAY_MS = 250;

export interface PageObserver {
  /** For the log, and for its place in the page. */
  readonly name: string;
  /** Runs once in each document, and calls `report` with plain data. */
  readonly source: string;
}

const globalOf = ({ name }: PageObserver): string => `globalThis[${JSON.stringify(name)}]`;

/** Whoever hands a view on leaves its relays behind, so the newest one of each observer counts. */
const newest = new WeakMap<View, Map<string, PageRelay>>();

/** A document that comes back from the history may still hold a wait that nobody hears, so the newest wait wins. */
const installScript = (observer: PageObserver): string => `(() => {
  if (${globalOf(observer)}?.isRelay === true) return true;
  const queue = [];
  let waiter;
  const report = message => {
    if (waiter) waiter(message);
    else if (queue.length < ${MAX_QUEUED_REPORTS}) queue.push(message);
    waiter = undefined;
  };
  ${observer.source}
  const wait = () => queue.shift() ?? new Promise(resolve => { waiter?.(null); waiter = resolve; });
  Object.defineProperty(globalThis, ${JSON.stringify(observer.name)}, { value: { isRelay: true, wait }, configurable: true });
  return true;
})()`;

/** Keeps an observer in each document of a view, and hands on what it reports. The reports are not to be trusted. */
export class PageRelay {
  readonly #view: View;
  readonly #observer: PageObserver;
  readonly #onReport: (report: unknown, frame: ViewFrame) => void;
  /** One token for each frame's present document. */
  #documents = new WeakMap<ViewFrame, object>();

  constructor(view: View, observer: PageObserver, onReport: (report: unknown, frame: ViewFrame) => void) {
    this.#view = view;
    this.#observer = observer;
    this.#onReport = onReport;
    view.navigation.onDocumentReady(() => {
      this.#documents = new WeakMap();
      void this.#relay(view.mainFrame);
    });
    view.onGone(() => (this.#documents = new WeakMap()));
    newest.getOrInsertComputed(view, () => new Map()).set(observer.name, this);
    // The page may have been somebody else's.
    if (view.navigation.url !== '') void this.#relay(view.mainFrame);
  }

  /** Inner frames get the observer only when it is about to be needed, since a page may have dozens. */
  reachAllFrames(): void {
    for (const frame of this.#view.frames()) if (!this.#documents.has(frame)) void this.#relay(frame);
  }

  async #relay(frame: ViewFrame): Promise<void> {
    const token = {};
    this.#documents.set(frame, token);
    const isCurrent = (): boolean =>
      this.#documents.get(frame) === token &&
      newest.get(this.#view)?.get(this.#observer.name) === this &&
      !this.#view.isDestroyed() &&
      !frame.detached;
    for (let failures = 0; isCurrent();) {
      try {
        if ((await frame.evaluate(installScript(this.#observer), { world: RELAY_WORLD })) !== true)
          throw new Error(`${this.#observer.name} refused to install`);
        if (!isCurrent()) return;
        const report = await frame.evaluate(`${globalOf(this.#observer)}.wait()`, { world: RELAY_WORLD });
        if (typeof report !== 'object' || report === null) throw new Error(`${this.#observer.name} reported nothing`);
        failures = 0;
        if (isCurrent()) this.#onReport(report, frame);
      } catch (error) {
        if (!isCurrent()) return;
        if (++failures === MAX_ARM_FAILURES)
          return Logger.dev(`Browser ${this.#observer.name} abandoned a document:`, error);
        await pause(REARM_DELAY_MS, undefined, { ref: false });
      }
    }
  }
}
