import { setTimeout as wait } from 'node:timers/promises';
import { withTimeout } from '../../../lib/async/timing.ts';
import { CANVAS_PATH } from '../../../lib/design/screen-entries.ts';
import type { View } from '../../../shell/index.ts';

type Canvas = Pick<View, 'navigation' | 'mainFrame' | 'dialogs'>;

const PATIENCE_MS = 2_000;

/**
 * The screens of a canvas share one process, or nobody could point at what is in them. So a script without end in one of them would
 * keep all the others blank: it is ended. Answers what ends the watch.
 */
export function watchCanvas({ navigation, mainFrame, dialogs }: Canvas, patienceMs = PATIENCE_MS): () => void {
  const watch = new AbortController();
  const { signal } = watch;
  const keepAlive = async (): Promise<void> => {
    while (!signal.aborted) {
      const answered = mainFrame.evaluate('0').catch(() => undefined);
      const isHung = await withTimeout(answered, patienceMs, 'The canvas hangs').then(
        () => false,
        () => true,
      );
      if (!isHung) await wait(patienceMs, undefined, { signal, ref: false });
      else if (!signal.aborted && !dialogs.open) navigation.endScript();
    }
  };
  keepAlive().catch(() => undefined);
  return () => watch.abort();
}

/** Watches a tab for as long as it shows the canvas of a design. */
export function watchCanvasIn(view: View): void {
  let end = (): void => {};
  view.navigation.onCommitted(({ url }) => {
    end();
    const at = URL.parse(url);
    end = at?.hostname === '127.0.0.1' && at.pathname === `/${CANVAS_PATH}` ? watchCanvas(view) : () => {};
  });
  view.onClosed(() => end());
}
