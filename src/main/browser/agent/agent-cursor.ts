/*
 * Draws an agent's pointer mark on a page and takes it away once the turn that last worked there
 * has ended. Painting and hiding both send a `cursor` request to the page's main document, and a
 * request that fails is only logged. The tracked turn and the drawn flag are shared by both paths:
 * they decide whether a turn that ends late may still hide the mark.
 */
import { setTimeout as pause } from 'node:timers/promises';
import type { AppConfig, ContrastLevel } from '../../../lib/types/app-config.ts';
import type { Point } from '../../../lib/windows/view-layers.ts';
import type { View } from '../../../shell/index.ts';
import { Logger } from '../../base/logger.ts';
import { AgentDocument } from './agent-document.ts';
import type { CursorAppearance, PageRequests } from './page-requests.ts';

const POINTER_LIGHT = '#ffffff';
const POINTER_DARK = '#16191a';
const ACCENT_BY_CONTRAST: Record<'light' | 'dark', Record<ContrastLevel, string>> = {
  light: { normal: '#e8b90c', more: '#d9a800', intense: '#c79700' },
  dark: { normal: '#f5c918', more: '#ffd633', intense: '#ffe14d' },
};
const BASE_APP_FONT_SIZE = 13;
const MIN_SCALE = 0.75;
const MAX_SCALE = 1.5;
const DIALOG_LOOK_MS = 1_000;

export type CursorSettings = Pick<AppConfig, 'theme' | 'contrastLevel' | 'appFontSize'>;

export function agentCursorAppearance({ theme, contrastLevel, appFontSize }: CursorSettings): CursorAppearance {
  // A font size of 16 gives 16 / 13 = 1.2307, rounded to 1.23, while 26 gives 2 and is held at
  // 1.5. A size that is not a finite number counts as scale 1.
  const scale = Number.isFinite(appFontSize) ? appFontSize / BASE_APP_FONT_SIZE : 1;
  return {
    fill: POINTER_LIGHT,
    stroke: POINTER_DARK,
    accent: ACCENT_BY_CONTRAST[theme === 'light' ? 'light' : 'dark'][contrastLevel],
    scale: Math.round(Math.min(Math.max(scale, MIN_SCALE), MAX_SCALE) * 100) / 100,
  };
}

/** The mark that shows where an agent has acted on one page. It never fails an operation. */
export class AgentCursor {
  readonly #view: View;
  readonly #settings: () => Promise<CursorSettings>;
  #turn: AbortSignal | undefined;
  #isDrawn = false;

  constructor(view: View, settings: () => Promise<CursorSettings>) {
    this.#view = view;
    this.#settings = settings;
  }

  async paint({ x, y }: Point): Promise<void> {
    // Set before the drawing is awaited, so a turn that ends meanwhile still asks for the mark to
    // be hidden.
    this.#isDrawn = true;
    await this.#run(async () => ({ hide: false, x, y, appearance: agentCursorAppearance(await this.#settings()) }));
  }

  /** The mark goes when the last turn that worked here ends. */
  lastsUntil(turnEnded: AbortSignal): void {
    // Without this, every further call of the same turn would add one more listener to its signal.
    if (this.#turn === turnEnded) return;
    this.#turn = turnEnded;
    turnEnded.addEventListener('abort', () => void this.#endWith(turnEnded));
  }

  async #endWith(turnEnded: AbortSignal): Promise<void> {
    // Until its dialog is answered, the page takes no change.
    while (this.#view.dialogs.open) await pause(DIALOG_LOOK_MS, undefined, { ref: false });
    // Another turn may have taken over during the wait; the mark is then left for that turn's end
    // to hide.
    if (this.#turn !== turnEnded || !this.#isDrawn) return;
    this.#isDrawn = false;
    await this.#run(async () => ({ hide: true }));
  }

  async #run(request: () => Promise<PageRequests['cursor']>): Promise<void> {
    if (this.#view.isDestroyed() || this.#view.dialogs.open) return;
    try {
      await new AgentDocument(this.#view).run('cursor', await request());
    } catch (error) {
      Logger.dev('The agent cursor overlay could not be drawn:', error);
    }
  }
}
