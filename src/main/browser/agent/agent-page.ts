import { setTimeout as pause } from 'node:timers/promises';
import { createWorkQueue } from '../../../lib/async/work-queue.ts';
import type { View } from '../../../shell/index.ts';
import type { BrowserTab } from '../tabs/browser-tab.ts';
import { AgentCursor, type CursorSettings } from './agent-cursor.ts';
import { AgentMouse } from './mouse.ts';

const HANDS_REST_MS = 1_000;

/** While the person types in a page, a click there or another page in its place would send their next words elsewhere. */
export async function handsRest({ input }: View, ended: AbortSignal | undefined): Promise<void> {
  const left = (): number => input.pressedAt + HANDS_REST_MS - performance.now();
  while (left() > 0 && !ended?.aborted) await pause(left());
}

/** A tab with what agents keep on it from call to call. */
export class AgentPage {
  readonly tab: BrowserTab;
  readonly view: View;
  readonly mouse: AgentMouse;
  readonly cursor: AgentCursor;
  /** A page has one focus and one pointer: of calls that come at once, each has them alone. */
  readonly inTurn = createWorkQueue(1);
  /** False once the turn that acts on the page has ended, or the user has taken the page back. */
  isWanted = (): boolean => true;
  /** The digest of the last picture, by conversation and by what was captured. */
  readonly lastScreenshots = new Map<string, string>();

  constructor(tab: BrowserTab, settings: () => Promise<CursorSettings>) {
    this.tab = tab;
    this.view = tab.view;
    this.mouse = new AgentMouse(tab.view);
    this.cursor = new AgentCursor(tab.view, settings);
  }

  /** Answers what tells, after a wait for the user, whether the page is still the one that they were asked about. */
  remember(): () => boolean {
    const { tab, view } = this;
    const [generation, url] = [tab.navigationGeneration, view.navigation.url];
    return () => !view.isDestroyed() && tab.navigationGeneration === generation && view.navigation.url === url;
  }
}
