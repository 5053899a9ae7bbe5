import { dirname, join } from 'node:path';
import { isRecord } from '../../lib/validation.ts';
import type { AppWindow, Bounds } from '../../shell/index.ts';
import { ensureDir, getConfigRoot, readJson, writeJson } from '../storage/config-files.ts';
import { Logger } from '../system/logger.ts';

const SAVE_DEBOUNCE_MS = 500;
const MIN_WIDTH = 480;
const MIN_HEIGHT = 360;

export interface WindowState {
  /** Absent until the window was moved or resized once. */
  bounds?: Bounds;
  maximized: boolean;
}

/** Keeps the main window's place and size, which the pages can't edit, in a file of its own. */
export class WindowStateService {
  readonly #path: string;
  #window: AppWindow | null = null;
  #timer: NodeJS.Timeout | null = null;
  #writing: Promise<void> = Promise.resolve();

  constructor(root = getConfigRoot()) {
    this.#path = join(root, 'window-state/window-state.json');
  }

  async restore(): Promise<WindowState> {
    try {
      const stored = await readJson(this.#path);
      if (!isRecord(stored)) return { maximized: false };
      const bounds = parseBounds(stored['bounds']);
      return { ...(bounds && { bounds }), maximized: stored['maximized'] === true };
    } catch (error) {
      Logger.error('Window state could not be read', error);
      return { maximized: false };
    }
  }

  track(window: AppWindow): void {
    this.#window = window;
    window.onBoundsChanged(() => {
      this.#timer ??= setTimeout(() => void this.flush(), SAVE_DEBOUNCE_MS);
    });
    window.onClosed(() => {
      if (this.#window === window) this.#window = null;
    });
  }

  /** Writes what has changed since the last save. */
  async flush(): Promise<void> {
    if (this.#timer) {
      clearTimeout(this.#timer);
      this.#timer = null;
      const window = this.#window;
      if (window && !window.isDestroyed()) {
        const state: WindowState = { bounds: window.getNormalBounds(), maximized: window.isMaximized() };
        this.#writing = this.#writing.then(() => this.#write(state));
      }
    }
    await this.#writing;
  }

  async #write(state: WindowState): Promise<void> {
    try {
      await ensureDir(dirname(this.#path));
      await writeJson(this.#path, state);
    } catch (error) {
      Logger.error('Window state could not be saved', error);
    }
  }
}

function parseBounds(value: unknown): Bounds | null {
  if (!isRecord(value)) return null;
  const { x, y, width, height } = value;
  const numbers = [x, y, width, height].every((each) => typeof each === 'number' && Number.isFinite(each));
  if (!numbers || Number(width) < MIN_WIDTH || Number(height) < MIN_HEIGHT) return null;
  return { x: Number(x), y: Number(y), width: Number(width), height: Number(height) };
}
