/*
 * Opens the engine's developer tools for a view, docks them to its surface and can point them at
 * an element. Callers who open at the same time share one attempt. All state is undone in the
 * closed handler, whichever way the tools were closed.
 */
import { setTimeout as delay } from 'node:timers/promises';
import type { Point } from '../../../lib/windows/view-layers.ts';
import { Signal } from '../../signal.ts';
import type { ViewDevTools } from '../../web/web.ts';
import type { ChromiumView } from './view.ts';

/** The tools say nowhere when they have begun to listen for a click. */
const START_MS = 1_500;
const PICK_MS = 200;

/** The engine's developer tools are a page like any other, shown below the one they look at. */
export class DevTools implements ViewDevTools {
  readonly #openLink = new Signal<string>();
  readonly onOpenLink = this.#openLink.subscribe;
  readonly #view: ChromiumView;
  #opening: Promise<ChromiumView> | undefined;
  #tools: ChromiumView | undefined;

  constructor(view: ChromiumView) {
    this.#view = view;
    view.link.ended.subscribe(() => this.close());
  }

  get isOpen(): boolean {
    return this.#tools !== undefined;
  }

  async open(inspect?: Point): Promise<void> {
    const wasOpen = this.isOpen;
    // Uses the open tools, else joins an opening under way, else begins one. Clearing `#opening`
    // afterwards lets a later call begin anew once the tools were closed or failed to open.
    const tools = this.#tools ?? (await (this.#opening ??= this.#open().finally(() => (this.#opening = undefined))));
    if (!inspect) return;
    if (!wasOpen) await delay(START_MS);
    await tools.mainFrame.evaluate('DevToolsAPI.enterInspectElementMode()');
    await delay(PICK_MS);
    const { input, zoomFactor } = this.#view;
    // A simulated click picks the element while inspect mode is on. The point is divided by the
    // zoom: at factor 2, x = 300 becomes 150.
    for (const type of ['move', 'down', 'up'] as const)
      await input.mouse({ type, x: inspect.x / zoomFactor, y: inspect.y / zoomFactor });
  }

  close(): void {
    this.#tools?.close();
  }

  async #open(): Promise<ChromiumView> {
    const { link, session, surface, changed } = this.#view;
    const { process, targetId } = await link.ready();
    const tools = session.addView(await process.openDevTools(targetId));
    tools.setWindowOpenHandler(({ url }) => {
      this.#openLink.emit(url);
      return null;
    });
    tools.onClosed(() => {
      this.#tools = undefined;
      surface.dock(undefined);
      // Once the view itself has closed, its change is no longer announced.
      if (!link.isClosed) changed.emit();
    });
    this.#tools = tools;
    surface.dock(tools.surface);
    changed.emit();
    return tools;
  }
}
