import { withTimeout } from '../../../lib/async/timing.ts';
import type { Size } from '../../../lib/windows/view-layers.ts';
import type { View, Web } from '../../../shell/index.ts';

const START_TIMEOUT_MS = 30_000;

/**
 * Lets the app use a page that nobody sees. Its session is its own, may do nothing and leaves nothing behind, so two pages
 * must not share a partition at the same time. It opens no window, downloads nothing, and its questions are answered with no.
 */
export async function withHiddenPage<T>(
  web: Pick<Web, 'session' | 'forget'>,
  partition: string,
  size: Size,
  use: (view: View) => Promise<T>,
): Promise<T> {
  const view = web.session(partition, { temporary: true }).createView();
  view.dialogs.onOpened(() => view.dialogs.answer({ accept: false }));
  view.setMuted(true);
  view.surface.park(size);
  try {
    // A browser that takes long to start is no fault of the page, whose time is limited.
    await withTimeout(view.navigation.load('about:blank'), START_TIMEOUT_MS, 'The browser did not start');
    return await use(view);
  } finally {
    view.close();
    await web.forget(partition);
  }
}
