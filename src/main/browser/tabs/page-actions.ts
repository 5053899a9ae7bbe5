import type { BrowserPageAction } from '../../../lib/types/browser/browser.ts';
import type { View } from '../../../shell/index.ts';
import type { BrowserService } from '../browser-service.ts';

/** Each level is a fifth larger than the one below. */
const ZOOM_BASE = 1.2;
const ZOOM_STEP = 0.5;
const MAX_ZOOM_LEVEL = 5;

/** What a button, a chord or a menu does to a page, whether that is a tab's or not. */
export async function runPageAction(browser: BrowserService, view: View, action: BrowserPageAction): Promise<void> {
  switch (action) {
    case 'reload':
    case 'hardReload': {
      const tab = browser.tabs.all().find((each) => each.view === view);
      // What was just switched on for its jar reaches the page, too.
      if (tab) await browser.hooks.preparingJar.run(tab);
      if (!view.isDestroyed()) view.navigation.reload({ ignoreCache: action === 'hardReload' });
      return;
    }
    case 'back':
    case 'forward':
      return view.navigation.go(action === 'back' ? -1 : 1);
    case 'zoomIn':
    case 'zoomOut':
      return stepZoom(view, action === 'zoomIn' ? ZOOM_STEP : -ZOOM_STEP);
    case 'zoomReset':
      return view.setZoomFactor(1);
    case 'toggleDevTools':
      return view.devTools.isOpen ? view.devTools.close() : await view.devTools.open();
  }
}

function stepZoom(view: View, step: number): void {
  const level = Math.round(Math.log(view.zoomFactor) / Math.log(ZOOM_BASE) / ZOOM_STEP) * ZOOM_STEP;
  view.setZoomFactor(ZOOM_BASE ** Math.min(Math.max(level + step, -MAX_ZOOM_LEVEL), MAX_ZOOM_LEVEL));
}
