/*
 * Sends requests to the page of the main window and matches each answer to its caller by a random
 * ID. A page counts as reachable from its `appControl:ready` until its document ends, and requests
 * go to no other page. `requestAppControl` stores a promise under the ID, sends, and waits for
 * `appControl:respond`, the end of the document or the timeout, whichever comes first.
 * `captureAppWindow` needs the same ready page but exchanges no messages with it.
 */
import { randomUUID } from 'node:crypto';
import { withTimeout } from '../../lib/async/timing.ts';
import { APP_NAME } from '../../lib/brand.ts';
import type { AppControlTarget } from '../../lib/types/tools/app-control.ts';
import { assertRecord, requireString } from '../../lib/validation.ts';
import { textOf } from '../../lib/wire-readers.ts';
import type { AppWindow } from '../../shell/index.ts';
import { fitScreenshot, type AgentScreenshot } from '../base/agent-screenshot.ts';
import { Logger } from '../base/logger.ts';
import { sendToRenderer } from '../ipc/renderer-delivery.ts';
import type { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';

const TIMEOUT_MS = 60_000;
/** A commit's hook may run the project's tests, and another machine may first be set up for a message. */
const CHANNEL_TIMEOUT_MS = 60 * 60_000;

/** Has the page of the app's window do what an agent asked for, just as if the user had done it there. */
export class AppControlBridge {
  readonly #mainWindow: () => AppWindow | null;
  /**
   * Keyed by the ID of the contents, which alone does not tell a loaded page from the one before
   * it. That is why an ID is taken out when its document ends.
   */
  readonly #readyPages = new Set<number>();
  /**
   * An entry lives as long as its `requestAppControl` call, which removes it however the call
   * ends.
   */
  readonly #pending = new Map<string, PromiseWithResolvers<unknown>>();

  constructor(mainWindow: () => AppWindow | null) {
    this.#mainWindow = mainWindow;
  }

  register(ipc: TrustedIpcMain): void {
    ipc.handle('appControl:ready', ({ sender }) => {
      this.#readyPages.add(sender.id);
      const stopListening = sender.onDocumentEnded(() => {
        // One listener serves one document. The next document in the same window has to report
        // ready again, which adds a new listener.
        stopListening();
        this.#readyPages.delete(sender.id);
      });
    });
    ipc.handle('appControl:respond', (_event, requestId, sent) => {
      const answer = assertRecord(sent, 'App control answer');
      const pending = this.#pending.get(requireString(requestId, 'Request ID'));
      // An answer that comes after a timeout, or a second time, finds no entry or a settled
      // promise and changes nothing. Anything but `true` in `ok` counts as a failure.
      if (answer['ok'] === true) pending?.resolve(answer['value']);
      else pending?.reject(new Error(textOf(answer, 'error') ?? 'The operation failed.'));
    });
  }

  async requestAppControl(
    target: AppControlTarget,
    timeoutMs = target.kind === 'channel' ? CHANNEL_TIMEOUT_MS : TIMEOUT_MS,
  ): Promise<unknown> {
    const requestId = randomUUID();
    const answer = Promise.withResolvers<unknown>();
    // Stored before the request is sent, so that even an immediate answer finds it.
    this.#pending.set(requestId, answer);
    const contents = this.#responder()?.contents;
    // The page may have finished the work before it went, so the error leaves the outcome open. An
    // agent that read it as a plain failure might do the work twice.
    const stopListening = contents?.onDocumentEnded(() =>
      answer.reject(new Error('The app window went away before it answered. What was asked for may have been done.')),
    );
    try {
      if (!sendToRenderer(contents, 'appControl:request', { requestId, target }))
        throw new Error(`No running ${APP_NAME} window can perform the operation.`);
      Logger.dev('App control request dispatched', { requestId, kind: target.kind });
      return await withTimeout(answer.promise, timeoutMs, 'The app did not answer the operation in time.');
    } finally {
      stopListening?.();
      this.#pending.delete(requestId);
    }
  }

  async captureAppWindow(): Promise<AgentScreenshot> {
    const window = this.#responder();
    if (!window) throw new Error(`No running ${APP_NAME} window can be captured.`);
    // The browser would draw a hidden page too.
    const png = window.isVisible() && !window.isMinimized() ? await window.contents.capture() : undefined;
    // A hidden or minimized window gives `undefined` and ends here too, along with an image of no
    // bytes.
    if (!png?.length) throw new Error('The app window produced an empty capture; show it and try again.');
    return fitScreenshot(png);
  }

  #responder(): AppWindow | undefined {
    const window = this.#mainWindow();
    return window && this.#readyPages.has(window.contents.id) && !window.contents.isDestroyed() ? window : undefined;
  }
}
