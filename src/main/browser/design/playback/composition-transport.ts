import {
  compositionRenderReadyScript,
  compositionTransportCommandScript,
  compositionTransportScript,
  compositionTransportStateScript,
  isVideoCaptureUrl,
  type CompositionTimeline,
  type TransportCommand,
} from '../../../../lib/design/composition-scripts.ts';
import { withTimeout } from '../../../../lib/async/timing.ts';
import { webOrigin } from '../../../../lib/browser/addresses.ts';
import type { CompositionPlayback } from '../../../../lib/types/browser/playback.ts';
import { isRecord } from '../../../../lib/validation.ts';
import { Logger } from '../../../base/logger.ts';
import type { BrowserService } from '../../browser-service.ts';
import type { BrowserTab } from '../../tabs/browser-tab.ts';

const MAX_ERROR_LENGTH = 400;
const MAX_RECOVERIES = 3;
const RECOVERY_INTERVAL_MS = 2_000;
/** A page that hangs must not keep its tab. */
const PLAYHEAD_LIMIT_MS = 1_000;

/** What a document was armed for. */
interface ArmedTransport extends CompositionTimeline {
  readonly generation: number;
}

/** Where a composition was when the app left or reloaded its page. */
interface SavedPlayhead extends Pick<CompositionPlayback, 'time' | 'playing'> {
  readonly directory: string;
}

/** Plays the compositions that tabs show: each page draws only what it is asked for, and keeps its place. */
export class CompositionTransport {
  readonly #browser: BrowserService;
  readonly #armed = new WeakMap<BrowserTab, ArmedTransport>();
  readonly #arming = new WeakMap<BrowserTab, { readonly generation: number; readonly done: Promise<void> }>();
  readonly #playheads = new WeakMap<BrowserTab, SavedPlayhead>();
  readonly #recoveries = new WeakMap<BrowserTab, { readonly at: number; readonly tries: number }>();
  /** Silenced because nothing plays, and not by the person. */
  readonly #muted = new WeakSet<BrowserTab>();
  /** Folders that the person has silenced, in whatever tab. */
  readonly #mutedByUser = new Set<string>();

  constructor(browser: BrowserService) {
    this.#browser = browser;
    const { hooks } = browser;
    hooks.tabCreated.add((tab) => tab.view.navigation.onDocumentReady(() => this.#armQuietly(tab)));
    hooks.markChanged.add((tab) => {
      if (tab.composition) return void this.#followMark(tab);
      this.#playheads.delete(tab);
      this.#releaseAudio(tab);
    });
    hooks.mutedByUser.add((tab, muted) => {
      this.#muted.delete(tab);
      if (!tab.composition) return;
      if (muted) this.#mutedByUser.add(tab.composition.directory);
      else this.#mutedByUser.delete(tab.composition.directory);
    });
    hooks.leavingPage.add((tab) => this.#rememberPlayhead(tab));
    hooks.tabLeft.add((tab) => {
      if (this.isArmed(tab)) void this.#send(tab, 'pause').catch(() => undefined);
    });
  }

  /** Null for a tab that shows no composition, or no longer does. */
  async run(tabId: string, command: TransportCommand, value?: number | boolean): Promise<CompositionPlayback | null> {
    const tab = this.#browser.tabs.get(tabId);
    if (!tab?.composition) return null;
    if (this.isArmed(tab)) return this.#send(tab, command, value);
    await this.arm(tab);
    // A page that lost its transport stands still, whatever it showed.
    return this.#send(tab, command === 'toggle' ? 'play' : command, value);
  }

  async state(tabId: string): Promise<CompositionPlayback | null> {
    const tab = this.#browser.tabs.get(tabId);
    if (!tab?.composition || tab.view.isDestroyed()) return null;
    const state = toCompositionPlayback(
      await tab.view.mainFrame.evaluate(compositionTransportStateScript()).catch(() => null),
    );
    if (state) this.#recoveries.delete(tab);
    else this.#recover(tab);
    return state;
  }

  async #followMark(tab: BrowserTab): Promise<void> {
    const underWay = this.#arming.get(tab);
    // It gives up, or arms for the former timeline.
    if (underWay?.generation === tab.navigationGeneration) await underWay.done.catch(() => undefined);
    this.#armQuietly(tab);
  }

  #armQuietly(tab: BrowserTab): void {
    if (!tab.composition) return;
    void this.arm(tab).catch((error: unknown) =>
      Logger.error('A composition preview could not be armed for playback:', error),
    );
  }

  arm(tab: BrowserTab): Promise<void> {
    const generation = tab.navigationGeneration;
    const underWay = this.#arming.get(tab);
    if (underWay?.generation === generation) return underWay.done;
    const isCurrent = this.#browser.tabs.rememberPage(tab);
    const install = this.#install(tab, isCurrent).catch((error: unknown) => {
      // Whatever a document failed to do no longer matters once it has gone.
      if (isCurrent()) throw error;
    });
    const done = install.finally(() => {
      if (this.#arming.get(tab)?.done === done) this.#arming.delete(tab);
    });
    this.#arming.set(tab, { generation, done });
    return done;
  }

  isArmed(tab: BrowserTab): boolean {
    return this.#armed.get(tab)?.generation === tab.navigationGeneration;
  }

  /** Loads the page anew and goes on where it was. */
  async reload(tab: BrowserTab, concerns: (url: string) => boolean): Promise<void> {
    await this.#rememberPlayhead(tab);
    await this.#browser.navigation.reloadUnasked(tab, concerns);
  }

  async #rememberPlayhead(tab: BrowserTab): Promise<void> {
    const { composition, view } = tab;
    // A page that was frozen for a picture stands where nobody watched.
    if (!composition || isVideoCaptureUrl(view.navigation.url)) return;
    const now = await withTimeout(this.#livePlayhead(tab), PLAYHEAD_LIMIT_MS, 'The page hangs').catch(() => null);
    if (now) this.#playheads.set(tab, { directory: composition.directory, time: now.time, playing: now.playing });
  }

  async #install(tab: BrowserTab, isCurrent: () => boolean): Promise<void> {
    const { composition, view, navigationGeneration: generation } = tab;
    if (!composition || !isCurrent() || webOrigin(view.navigation.url) !== composition.origin) return;
    const { directory, duration, fps } = composition;
    const isFrozen = isVideoCaptureUrl(view.navigation.url);
    const before = this.isArmed(tab) ? this.#armed.get(tab) : undefined;
    if (before?.duration === duration && before.fps === fps) return;
    // What was saved belongs to a document that has gone.
    const live = before ? await this.#livePlayhead(tab) : null;
    const saved = this.#playheads.get(tab);
    const resumed = live ?? (saved?.directory === directory ? saved : null);
    this.#followAudio(tab, false);

    const isReady = await view.mainFrame.evaluate(compositionRenderReadyScript());
    const now = tab.composition;
    if (!isCurrent() || now?.directory !== directory || now.duration !== duration || now.fps !== fps) return;
    if (isReady !== true) return Logger.dev('Composition playback is waiting for tdlRenderFrame:', tab.tabId);

    const autoplay = !isFrozen && resumed?.playing === true;
    const answer = await view.mainFrame.evaluate(compositionTransportScript({ duration, fps, autoplay }));
    if (!isCurrent()) return;
    if (!isRecord(answer) || answer['installed'] !== true) {
      const reason = isRecord(answer) ? answer['reason'] : undefined;
      Logger.dev('Composition playback was not armed:', tab.tabId, reason ?? 'unknown reason');
      return this.#followAudio(tab, false);
    }
    this.#armed.set(tab, { generation, duration, fps });
    const state = toCompositionPlayback(await view.mainFrame.evaluate(compositionTransportStateScript()));
    this.#followAudio(tab, state?.playing === true);
    if (isFrozen || !resumed) return;
    this.#playheads.delete(tab);
    await this.#send(tab, 'seek', resumed.time);
    await this.#send(tab, resumed.playing ? 'play' : 'pause');
  }

  async #send(
    tab: BrowserTab,
    command: TransportCommand,
    value?: number | boolean,
  ): Promise<CompositionPlayback | null> {
    if (!this.#browser.tabs.holds(tab)) return null;
    const answer = await tab.view.mainFrame.evaluate(compositionTransportCommandScript(command, value));
    const state = toCompositionPlayback(answer);
    if (tab.composition) this.#followAudio(tab, state?.playing === true);
    return state;
  }

  async #livePlayhead(tab: BrowserTab): Promise<CompositionPlayback | null> {
    if (!this.#browser.tabs.holds(tab)) return null;
    const answer = await tab.view.mainFrame.evaluate(compositionTransportStateScript()).catch(() => null);
    return toCompositionPlayback(answer);
  }

  /** Otherwise the controls would stand still beside a page that draws by itself. */
  #recover(tab: BrowserTab): void {
    const { at, tries } = this.#recoveries.get(tab) ?? { at: -Infinity, tries: 0 };
    if (!this.isArmed(tab) || tries >= MAX_RECOVERIES || Date.now() - at < RECOVERY_INTERVAL_MS) return;
    this.#recoveries.set(tab, { at: Date.now(), tries: tries + 1 });
    this.#armed.delete(tab);
    this.#armQuietly(tab);
  }

  /** A page can make sound that its transport doesn't reach, so it has a voice only while it plays. */
  #followAudio(tab: BrowserTab, playing: boolean): void {
    const { view, composition } = tab;
    if (!this.#browser.tabs.holds(tab)) return;
    if (composition && this.#mutedByUser.has(composition.directory)) {
      this.#muted.delete(tab);
      return this.#setMuted(tab, true);
    }
    if (playing) {
      if (this.#muted.delete(tab)) this.#setMuted(tab, false);
    } else if (!view.isMuted) {
      this.#muted.add(tab);
      this.#setMuted(tab, true);
    }
  }

  #releaseAudio(tab: BrowserTab): void {
    if (this.#muted.delete(tab) && this.#browser.tabs.holds(tab)) this.#setMuted(tab, false);
  }

  #setMuted({ tabId, view }: BrowserTab, muted: boolean): void {
    if (view.isMuted === muted) return;
    view.setMuted(muted);
    this.#browser.pageState.publishState(tabId);
  }
}

/** What a page says is not to be relied on. Null for what is no state at all. */
export function toCompositionPlayback(answer: unknown): CompositionPlayback | null {
  if (!isRecord(answer)) return null;
  const { time, duration, playing, loop, rate, error } = answer;
  const isNumber = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value);
  if (!isNumber(time) || !isNumber(duration)) return null;
  return {
    time: Math.max(0, time),
    duration: Math.max(0, duration),
    playing: playing === true,
    loop: loop === true,
    rate: isNumber(rate) && rate > 0 ? rate : 1,
    error: typeof error === 'string' && error !== '' ? error.slice(0, MAX_ERROR_LENGTH) : null,
  };
}
