import type { Size } from '../../../lib/view-layers.ts';
import type { View, Web } from '../../../shell/index.ts';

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
  view.surface.park(size);
  try {
    return await use(view);
  } finally {
    view.close();
    await web.forget(partition);
  }
}
