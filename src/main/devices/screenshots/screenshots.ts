/*
 * Takes one region screenshot at a time, for an agent, a key or a menu, and hands each capture to
 * the windows. A capture that reaches no window waits in a short list until a page starts and
 * calls setScreenshotShortcut(), which also binds the global key. Binding runs through a queue of
 * one, while capturing is guarded by a flag and a minimum distance between starts. Failures come
 * back as results, and those nobody waits for go to tellFailure().
 */
import { mkdir } from 'node:fs/promises';
import { createWorkQueue } from '../../../lib/async/work-queue.ts';
import { errorText } from '../../../lib/error-text.ts';
import type { ScreenshotCapture, ScreenshotResult, ShortcutRegistration } from '../../../lib/types/screenshot.ts';
import type { GlobalShortcuts } from '../../../shell/index.ts';
import type { Log } from '../../base/logger.ts';
import type { RegionSelection } from './region-selection.ts';
import type { ScreenPermissions } from './screen-permission.ts';
import { pruneScreenshots } from './screenshot-files.ts';
import { PERMISSION_TITLE } from './select-on-mac.ts';

/**
 * Counted from the start of the last accepted request, not from its end.
 */
const TRIGGER_DEBOUNCE_MS = 400;
const MAX_PENDING = 10;
/** macOS keeps these for its own screenshots. */
const MAC_SCREENSHOT_ACCELERATORS = ['3', '4', '5', '6'].flatMap((key) => [
  `Meta+Shift+${key}`,
  `Meta+Ctrl+Shift+${key}`,
]);
const NO_SELECTOR =
  'This desktop lets no program take a picture of the screen. On Linux that works in an X11 session, which many login screens offer. Otherwise take it with the desktop’s own tool, and paste or drop it into the message.';

interface ScreenshotsOptions {
  folder: string;
  /** Undefined where the desktop allows none. */
  selectRegion: ((folder: string) => Promise<RegionSelection>) | undefined;
  permissions: ScreenPermissions;
  shortcuts: GlobalShortcuts | undefined;
  /** To every window; false when there was none. */
  send(capture: ScreenshotCapture): boolean;
  /** Nobody waits for what a key brought about. */
  tellFailure(failure: { title?: string; reason: string }): void;
  log: Log;
  platform?: NodeJS.Platform;
}

/** Lets the user show an agent a part of the screen. */
export class Screenshots {
  readonly #with: ScreenshotsOptions;
  /**
   * The chord this object holds at the system, or null. It is set only after a registration
   * succeeded.
   */
  #bound: string | null = null;
  /** Each window asks for the key as it starts, and only one can have it. */
  readonly #binding = createWorkQueue(1);
  #isRunning = false;
  /**
   * Minus infinity lets the very first request pass the debounce check.
   */
  #triggeredAt = -Infinity;
  #pending: ScreenshotCapture[] = [];

  constructor(options: ScreenshotsOptions) {
    this.#with = options;
  }

  async captureScreenshotForAgent(): Promise<ScreenshotResult> {
    const { folder, selectRegion, permissions, log } = this.#with;
    if (!selectRegion) return { status: 'failed', reason: NO_SELECTOR };
    const now = performance.now();
    // Test and marking happen without an await between them, so two calls cannot both get through.
    // If one starts at 1000 ms and ends at 1200, a call at 1300 is busy and one at 1400 is
    // accepted. A refused call does not move the start time.
    if (this.#isRunning || now - this.#triggeredAt < TRIGGER_DEBOUNCE_MS) return { status: 'busy' };
    this.#triggeredAt = now;
    this.#isRunning = true;
    try {
      const { granted, state, message } = await permissions.ensure();
      log.dev('Region screenshot permission checked', state);
      if (!granted) {
        log.dev('Region screenshot refused: screen recording is not granted', state);
        const reason = message || 'Screen Recording is not allowed for this app.';
        return { status: 'failed', reason, title: PERMISSION_TITLE };
      }
      await mkdir(folder, { recursive: true });
      const selection = await selectRegion(folder);
      // A cancelled or failed selection is already a valid answer and passes through unchanged.
      if (selection.status !== 'selected') return selection;
      const { status: _status, ...picture } = selection;
      const capture: ScreenshotCapture = { ...picture, capturedAt: Date.now() };
      log.dev('Region screenshot captured', picture);
      this.#deliver(capture);
      // Not awaited, so the answer does not wait for the cleaning, and a failure there is only
      // logged and cannot spoil the capture.
      pruneScreenshots(folder).catch((error: unknown) => log.dev('The screenshot folder could not be pruned:', error));
      return { status: 'captured', capture };
    } catch (error) {
      log.error('Region screenshot failed:', error);
      return { status: 'failed', reason: errorText(error) };
    } finally {
      // Runs on each way out, including refusal and error; otherwise every later request would be
      // busy.
      this.#isRunning = false;
    }
  }

  /** For the key and the menu, which show no answer. */
  async captureUnasked(): Promise<void> {
    const result = await this.captureScreenshotForAgent();
    // Busy and cancelled stay silent, since the user caused them and needs no message.
    if (result.status === 'failed') this.#with.tellFailure(result);
  }

  /** A page calls this as it starts, so it also gets what no window was there for. */
  setScreenshotShortcut(accelerator: string | null): Promise<ShortcutRegistration> {
    // The list is emptied before delivery, because #deliver() puts a capture back when there is
    // still no window. The loop walks the removed ones, so it ends even then.
    for (const capture of this.#pending.splice(0)) this.#deliver(capture);
    // One at a time, since #bind() awaits between releasing the old chord and recording the new
    // one.
    return this.#binding(() => this.#bind(accelerator));
  }

  async #bind(accelerator: string | null): Promise<ShortcutRegistration> {
    const { selectRegion, shortcuts, log, platform = process.platform } = this.#with;
    if (!selectRegion || !shortcuts) return { registered: false, reason: 'unsupported-platform' };
    // The same chord again is answered without a new registration while the system still has it.
    // If the system lost it, the code goes on and registers it anew.
    if (accelerator === this.#bound) {
      if (accelerator === null) return { registered: false, reason: 'unbound' };
      if (shortcuts.isRegistered(accelerator)) return { registered: true };
    }
    // The old chord goes before the new one is tried, so after a refusal or an error no chord is
    // bound.
    if (this.#bound !== null) shortcuts.unregister(this.#bound);
    this.#bound = null;
    if (accelerator === null) return { registered: false, reason: 'unbound' };
    if (platform === 'darwin' && MAC_SCREENSHOT_ACCELERATORS.includes(accelerator))
      return { registered: false, reason: 'reserved' };
    try {
      if (!(await shortcuts.register(accelerator, () => void this.captureUnasked()))) {
        log.dev('The screenshot chord is already claimed by the system', accelerator);
        return { registered: false, reason: 'in-use' };
      }
    } catch (error) {
      log.error('The screenshot chord is not a valid accelerator:', error);
      return { registered: false, reason: 'invalid' };
    }
    this.#bound = accelerator;
    log.dev('The region screenshot chord is registered', accelerator);
    return { registered: true };
  }

  #deliver(capture: ScreenshotCapture): void {
    // Keeps the newest ten: with ten waiting, an eleventh pushes out the oldest.
    if (!this.#with.send(capture)) this.#pending = [...this.#pending, capture].slice(-MAX_PENDING);
  }
}
