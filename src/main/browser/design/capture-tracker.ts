/*
 * Keeps the latest recording state of a tab's page and publishes the tab's state when it matters.
 * A ready document clears the old state and starts a watch, which asks the observer script in the
 * main frame again and again; answers go through `#note`, and `stateFor` reads what it stored.
 */
import { randomUUID } from 'node:crypto';
import type { CaptureActivity } from '../../../lib/types/browser/browser.ts';
import { isRecord } from '../../../lib/validation.ts';
import type { BrowserService } from '../browser-service.ts';
import type { BrowserTab } from '../tabs/browser-tab.ts';
import { captureObserverScript } from './capture-observer.ts';

/** Whether a tab's page uses the microphone, the camera or the screen. */
export class CaptureTracker {
  readonly #browser: BrowserService;
  readonly #key = `capture ${randomUUID()}`;
  readonly #activities = new WeakMap<BrowserTab, CaptureActivity>();

  constructor(browser: BrowserService) {
    this.#browser = browser;
    browser.hooks.tabCreated.add((tab) =>
      tab.view.navigation.onDocumentReady(() => {
        // The former document's tracks are gone, so a tab that was capturing is published as idle
        // before the new watch begins.
        this.#note(tab, undefined);
        void this.#watch(tab);
      }),
    );
  }

  stateFor(tab: BrowserTab): Partial<CaptureActivity> & { capturing: boolean } {
    const activity = this.#activities.get(tab);
    return { ...activity, capturing: (activity?.count ?? 0) > 0 };
  }

  async #watch(tab: BrowserTab): Promise<void> {
    const isCurrent = this.#browser.tabs.rememberPage(tab);
    // An evaluation stays pending until something changes, so this loop doesn't spin.
    while (isCurrent()) {
      const answer = await tab.view.mainFrame.evaluate(captureObserverScript(this.#key)).catch(() => null);
      // A page that can't record, or forbids to be watched, is left alone.
      if (!isRecord(answer) || !isCurrent()) return;
      const { count } = answer;
      if (typeof count !== 'number') return;
      this.#note(tab, {
        count,
        microphoneActive: answer['microphoneActive'] === true,
        cameraActive: answer['cameraActive'] === true,
        screenActive: answer['screenActive'] === true,
      });
    }
  }

  #note(tab: BrowserTab, activity: CaptureActivity | undefined): void {
    const before = this.stateFor(tab).capturing;
    if (activity) this.#activities.set(tab, activity);
    else this.#activities.delete(tab);
    // Looks at before and after, so the drop from 1 track to 0 is published too, but 0 to 0 isn't.
    if (before || this.stateFor(tab).capturing) this.#browser.pageState.publishState(tab.tabId);
  }
}
