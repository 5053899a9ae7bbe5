/*
 * Keeps a window's bounds, its maximized flag and the open thread in one JSON file under the
 * config root. Reads and changes share one cached promise: the file is read at most once per
 * instance, and each change is merged onto the result of the one before. A change also starts a
 * timer that ends in a flush. Failures to read or write are logged, and a failed read gives the
 * defaults.
 */
import { dirname, join } from 'node:path';
import type { ThreadAddress } from '../../lib/types/thread.ts';
import { isEntityId, isRecord } from '../../lib/validation.ts';
import type { AppWindow, Bounds } from '../../shell/index.ts';
import { getConfigRoot } from '../base/config-root.ts';
import { Logger } from '../base/logger.ts';
import { ensureDir, readJson, writeJson } from '../base/stored-files.ts';

const SAVE_DEBOUNCE_MS = 500;
const MIN_WIDTH = 480;
const MIN_HEIGHT = 360;

export interface WindowState {
  /** Absent until the window was moved or resized once. */
  bounds?: Bounds;
  maximized: boolean;
  openThread: ThreadAddress | null;
}

const UNKNOWN: WindowState = { maximized: false, openThread: null };

/** Keeps the main window's place, its size and the thread it shows in a file of its own, outside the settings. */
export class WindowStateService {
  readonly #path: string;
  #state: Promise<WindowState> | undefined;
  #timer: NodeJS.Timeout | null = null;
  #writing: Promise<void> = Promise.resolve();

  constructor(root = getConfigRoot()) {
    this.#path = join(root, 'window-state/window-state.json');
  }

  restore(): Promise<WindowState> {
    this.#state ??= this.#read();
    return this.#state;
  }

  track(window: AppWindow): void {
    window.onBoundsChanged(() => {
      // It comes back as it was before.
      if (!window.isMinimized()) this.#change({ bounds: window.getNormalBounds(), maximized: window.isMaximized() });
    });
  }

  /** Takes what the page says; what names no thread means that none is open. */
  setOpenThread(thread: unknown): void {
    this.#change({ openThread: parseThread(thread) });
  }

  /** Writes what has changed since the last save. */
  async flush(): Promise<void> {
    // A set timer stands for unsaved changes. Its own callback comes through here too, so clearing
    // the field is what lets the next change schedule another save.
    if (this.#timer) {
      clearTimeout(this.#timer);
      this.#timer = null;
      this.#writing = this.#writing.then(() => this.#write());
    }
    // Without a pending timer this still waits for writes queued earlier; they are chained so that
    // two never overlap.
    await this.#writing;
  }

  #change(change: Partial<WindowState>): void {
    this.#state = this.restore().then((state) => ({ ...state, ...change }));
    // A running timer is not restarted, so a window dragged for two seconds is saved about every
    // 500 ms and not just once it rests.
    this.#timer ??= setTimeout(() => void this.flush(), SAVE_DEBOUNCE_MS);
  }

  async #read(): Promise<WindowState> {
    try {
      const stored = await readJson(this.#path);
      if (!isRecord(stored)) return UNKNOWN;
      const bounds = parseBounds(stored['bounds']);
      return {
        ...(bounds && { bounds }),
        maximized: stored['maximized'] === true,
        openThread: parseThread(stored['openThread']),
      };
    } catch (error) {
      Logger.error('Window state could not be read', error);
      return UNKNOWN;
    }
  }

  async #write(): Promise<void> {
    try {
      await ensureDir(dirname(this.#path));
      await writeJson(this.#path, await this.restore());
    } catch (error) {
      Logger.error('Window state could not be saved', error);
    }
  }
}

function parseThread(value: unknown): ThreadAddress | null {
  if (!isRecord(value)) return null;
  const { projectId, threadId } = value;
  return isEntityId(projectId) && isEntityId(threadId) ? { projectId, threadId } : null;
}

function parseBounds(value: unknown): Bounds | null {
  if (!isRecord(value)) return null;
  const { x, y, width, height } = value;
  const numbers = [x, y, width, height].every((each) => typeof each === 'number' && Number.isFinite(each));
  // The number check has to come first: a missing width becomes NaN, and NaN < 480 is false. A
  // stored 479 by 700 is dropped, 480 by 360 is kept.
  if (!numbers || Number(width) < MIN_WIDTH || Number(height) < MIN_HEIGHT) return null;
  return { x: Number(x), y: Number(y), width: Number(width), height: Number(height) };
}
