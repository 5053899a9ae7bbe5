import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { DevToolsSession } from './devtools-connection.ts';
import { Signal } from '../signal.ts';

export interface NewWindow {
  readonly url: string;
  readonly left?: number;
  readonly top?: number;
  readonly width: number;
  readonly height: number;
  readonly focused?: boolean;
}

/** Only an extension can open windows without tabs and hear of every move; this one is empty, the shell fills it in. */
export function writeHelperExtension(folder: string): void {
  mkdirSync(folder, { recursive: true });
  writeFileSync(
    join(folder, 'manifest.json'),
    JSON.stringify({
      manifest_version: 3,
      name: 'Windows',
      version: '1',
      background: { service_worker: 'worker.js' },
      permissions: ['tabs'],
    }),
  );
  writeFileSync(join(folder, 'worker.js'), 'chrome.runtime.onInstalled.addListener(() => {});\n');
}

const LISTEN = 'chrome.windows.onBoundsChanged.addListener(({ id }) => reportWindow(String(id)));';

export class WindowHelper {
  /** The window's number. What the event itself says of the window is out of date. */
  readonly boundsChanged = new Signal<number>();
  readonly #session: DevToolsSession;

  private constructor(session: DevToolsSession) {
    this.#session = session;
    session.on('Runtime.bindingCalled', ({ payload }) => this.boundsChanged.emit(Number(payload)));
  }

  /** The worker's script must have been loaded: the worker crashes when anything is evaluated in it earlier. */
  static async attach(session: DevToolsSession): Promise<WindowHelper> {
    const helper = new WindowHelper(session);
    await Promise.all([
      session.send('Runtime.enable', {}),
      session.send('Runtime.addBinding', { name: 'reportWindow' }),
      session.evaluate(LISTEN),
    ]);
    return helper;
  }

  /** Answers the window's number, which the protocol uses too. */
  async create(window: NewWindow): Promise<number> {
    return (await this.#session.evaluate(
      `chrome.windows.create(${JSON.stringify({ type: 'popup', ...window })}).then(({ id }) => id)`,
    )) as number;
  }

  async setZoom(windowId: number, factor: number): Promise<void> {
    await this.#session.evaluate(`chrome.tabs.query({ windowId: ${windowId} }).then(async ([{ id }]) => {
      await chrome.tabs.setZoomSettings(id, { scope: 'per-tab' });
      await chrome.tabs.setZoom(id, ${factor});
    })`);
  }
}
