/*
 * Holds the one workspace window: makes it on demand, shows it once it has something to show,
 * passes events to its page and decides what follows when that page stops. `revealAndSend` goes
 * through `reveal`, and that through `create`, so their callers end up with the same window. The
 * window, the terminal focus and the quit flags live in the shared bootstrap state. Handlers and
 * waiting methods read them again when they need them, since a quit or a close can come in
 * between.
 */
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { matchesChord } from '../../lib/key-chords.ts';
import type { AppEvents, EventChannel } from '../../lib/ipc/events.ts';
import type { WindowInfo } from '../../lib/ipc/page-api.ts';
import type { AppWindow, KeyChord, PageGone, Shell } from '../../shell/index.ts';
import { hasLoaded, sendToRenderer } from '../ipc/renderer-delivery.ts';
import { Logger } from '../base/logger.ts';
import type { BootstrapState } from './boot-state.ts';
import { LifecycleDiagnostics } from './lifecycle-diagnostics.ts';
import type { QuitController } from './quit.ts';
import type { Restarts } from './restart.ts';
import { closeChord, newTerminalChord, withheldKeys } from './window-keys.ts';
import type { WindowStateService } from './window-state-service.ts';

const DEFAULT_SIZE = { width: 1440, height: 900 };
const LEAST_SIZE = { width: 720, height: 480 };
/** A new window is shown with something in it, unless that takes longer. */
const FIRST_FRAME_LIMIT_MS = 2_000;
const RENDERER_RECOVERY_WINDOW_MS = 60_000;
const RENDERER_RECOVERY_LIMIT = 3;
const SIGTERM_CODE = 15;

interface LostPage {
  /** Loads it again. */
  reopen(): void;
  /** Reopening has not helped lately. */
  often: boolean;
}

interface MainWindowCollaborators {
  state: BootstrapState;
  shell: Pick<Shell, 'app' | 'windows'>;
  quit: Pick<QuitController, 'windowClosing'>;
  restarts: Pick<Restarts, 'consumeWorkspaceRestartRequest' | 'offerWorkspaceRestart' | 'withdrawOffer'>;
  windowState: WindowStateService;
  /** How large the user wants everything drawn. */
  zoomFactor(): Promise<number>;
  bridge: string;
  windowInfo: Pick<WindowInfo, 'trafficLight' | 'buildEnvironment'>;
  shippedBuild: boolean;
  /** The app comes back by itself, while its user may type elsewhere. */
  returnsByItself: boolean;
  isTrustedNavigation(url: string): boolean;
  openExternal(url: string): Promise<void>;
  /** Called for each new window, before its page runs. */
  onCreated(window: AppWindow): void;
  /** The page stopped for good; the error says why. */
  onPageLost(error: Error, page: LostPage): void;
}

/** The one window that shows the workspace. */
export class MainWindow {
  readonly #with: MainWindowCollaborators;
  #recentStops: number[] = [];
  #claimedKeys: readonly KeyChord[] = [];
  /**
   * Set while a window is being made. It is cleared after a failure too, so the next call tries
   * again instead of getting the old rejection.
   */
  #creating: Promise<AppWindow> | undefined;
  /**
   * Resolves at the first frame of the newest window; `#create` puts a new promise here for each
   * one. It never rejects, but stays pending while nothing is drawn, hence the time limit in
   * `reveal`.
   */
  #painted: Promise<void> = Promise.resolve();
  readonly #spans = new LifecycleDiagnostics();

  constructor(collaborators: MainWindowCollaborators) {
    this.#with = collaborators;
  }

  /** Answers the one that is there, as where somebody has started the app again before its browser was up. */
  async create(): Promise<AppWindow> {
    const { mainWindow } = this.#with.state;
    if (mainWindow && !mainWindow.isDestroyed()) return mainWindow;
    // `#create` waits for the saved bounds and the zoom before it sets `mainWindow`. A second call
    // in that gap would find no window and make another one, so it joins the attempt under way.
    this.#creating ??= this.#create().finally(() => {
      this.#creating = undefined;
    });
    return await this.#creating;
  }

  /** Shows the window, made anew if there is none, in front of the others and with the keyboard. */
  async reveal({ focus = true } = {}): Promise<AppWindow | null> {
    const { state } = this.#with;
    // While a failed start is being mended there is nothing to show yet.
    if (state.quitCleanupStarted || state.startupRecovery) return null;
    const window = await this.create();
    await Promise.race([this.#painted, pause(FIRST_FRAME_LIMIT_MS, undefined, { ref: false })]);
    // Both waits above leave time for a quit to start or the window to be closed, and a destroyed
    // window must not be shown.
    if (state.quitCleanupStarted || window.isDestroyed()) return null;
    if (window.isMinimized()) window.restore();
    window.show();
    if (focus) window.focus();
    state.backgroundLifecycle?.windowOpened();
    return window;
  }

  /** Brings the window forward and tells its page, as soon as that can hear. */
  async revealAndSend<Name extends EventChannel>(channel: Name, ...args: AppEvents[Name]): Promise<void> {
    const page = (await this.reveal())?.contents;
    if (!page) return;
    await hasLoaded(page);
    sendToRenderer(page, channel, ...args);
  }

  setTerminalFocused(focused: boolean): void {
    const { state } = this.#with;
    state.terminalFocused = focused;
    if (state.mainWindow && !state.mainWindow.isDestroyed()) this.#withholdKeys(state.mainWindow);
  }

  claimWindowKeys(chords: readonly KeyChord[]): void {
    const { mainWindow } = this.#with.state;
    this.#claimedKeys = chords;
    if (mainWindow && !mainWindow.isDestroyed()) this.#withholdKeys(mainWindow);
  }

  async #create(): Promise<AppWindow> {
    const { state, shell, quit, windowState, zoomFactor, bridge, windowInfo, returnsByItself } = this.#with;
    const [{ bounds, maximized }, zoom] = await Promise.all([windowState.restore(), zoomFactor()]);
    // The saved bounds are spread after the default size and so win over it. The window is made
    // hidden; `reveal` shows it. The home directory and the traffic light data travel
    // percent-encoded, so the page has to decode them.
    const window = shell.windows.create({
      url: pathToFileURL(join(shell.app.paths.pages, 'index.html')).href,
      ...DEFAULT_SIZE,
      ...bounds,
      leastSize: LEAST_SIZE,
      icon: join(shell.app.paths.app, 'resources/icon.png'),
      show: false,
      unfocused: returnsByItself,
      bridge,
      pageArguments: [
        `--tdl-home=${encodeURIComponent(homedir())}`,
        `--tdl-traffic-light=${encodeURIComponent(JSON.stringify(windowInfo.trafficLight))}`,
        `--tdl-build-environment=${windowInfo.buildEnvironment}`,
      ],
    });
    state.mainWindow = window;
    state.terminalFocused = false;
    this.#claimedKeys = [];
    if (zoom !== 1) window.contents.setZoomFactor(zoom);
    if (maximized) window.maximize();
    windowState.track(window);
    window.onClose((event) => quit.windowClosing(event));
    window.onClosed(() => {
      // When a window closes after another has taken its place, it must not clear the newer one
      // from the state.
      if (state.mainWindow !== window) return;
      state.mainWindow = null;
      state.backgroundLifecycle?.windowClosed();
    });
    this.#guardNavigation(window);
    this.#takeKeys(window);
    this.#watchPage(window);
    this.#with.onCreated(window);
    const opened = this.#spans.begin('window:open');
    // Nothing is awaited between setting `mainWindow` and this line, so whoever finds the new
    // window also finds its own promise here, not that of the window before.
    this.#painted = new Promise((resolve) => {
      window.onFirstFrame(() => {
        opened();
        resolve();
      });
    });
    return window;
  }

  #guardNavigation(window: AppWindow): void {
    const { isTrustedNavigation, openExternal } = this.#with;
    window.contents.onNavigate((event) => {
      if (isTrustedNavigation(event.url)) return;
      event.preventDefault();
      void openExternal(event.url);
    });
    window.contents.onOpenWindow((url) => void openExternal(url));
  }

  #withholdKeys(window: AppWindow): void {
    const {
      state: { terminalFocused },
      shippedBuild,
    } = this.#with;
    window.contents.withholdKeys([
      ...this.#claimedKeys,
      ...withheldKeys({ platform: process.platform, terminalFocused, shippedBuild }),
    ]);
  }

  #takeKeys(window: AppWindow): void {
    this.#withholdKeys(window);
    window.contents.onKey((input) => {
      if (input.type !== 'keyDown' || !input.withheld) return;
      // Claimed keys are withheld as well, but nothing is sent for them here. A page that claims
      // the close chord therefore gets no `window:closeShortcut`.
      if (this.#claimedKeys.some((chord) => matchesChord(chord, input))) return;
      if (matchesChord(closeChord(process.platform), input)) sendToRenderer(window.contents, 'window:closeShortcut');
      if (matchesChord(newTerminalChord(process.platform), input))
        sendToRenderer(window.contents, 'window:newTerminalShortcut');
    });
  }

  #watchPage(window: AppWindow): void {
    const { state, restarts, onPageLost } = this.#with;
    // A failed load is not counted among the recent stops. It goes to `onPageLost` at once, as one
    // that reopening has not helped.
    window.contents.onLoadFailed(({ message }) => {
      if (state.quitCleanupStarted || window.isDestroyed()) return;
      onPageLost(new Error(`The workspace could not be loaded: ${message}`), {
        reopen: () => window.contents.reload(),
        often: true,
      });
    });
    window.contents.onGone((gone) => this.#pageGone(window, gone));
    window.contents.onUnresponsive(() => void restarts.offerWorkspaceRestart());
    window.contents.onResponsive(() => restarts.withdrawOffer());
  }

  #pageGone(window: AppWindow, { reason, exitCode }: PageGone): void {
    const { state, restarts, onPageLost } = this.#with;
    if (state.quitCleanupStarted) return;
    restarts.withdrawOffer();
    // Comes before the counting below, so a restart that was asked for does not use up one of the
    // silent reloads.
    if (restarts.consumeWorkspaceRestartRequest(window.contents)) {
      window.contents.reload();
      return;
    }
    // A page killed with code 15 stopped in an orderly way; killed with code 9 it did not, and is
    // reported even the first time.
    const orderly = reason === 'clean-exit' || (reason === 'killed' && exitCode === SIGTERM_CODE);
    if (orderly && (state.quitConfirmed || state.quitForUpdate || state.parkingForBackground || window.isDestroyed())) {
      Logger.dev('Workspace renderer was stopped; the app is not asking for recovery', { reason, exitCode });
      return;
    }
    const now = Date.now();
    // Stops at 0, 20, 40 and 59 seconds leave four entries, more than the limit of three, so
    // `often` is true. With the fourth at 61 seconds the first has dropped out, three remain, and
    // an orderly stop is mended by a silent reload. Stops that were not orderly count too.
    this.#recentStops = [...this.#recentStops.filter((at) => now - at <= RENDERER_RECOVERY_WINDOW_MS), now];
    const often = this.#recentStops.length > RENDERER_RECOVERY_LIMIT;
    if (!orderly || often) {
      onPageLost(new Error(`Workspace renderer stopped: ${reason}`), { reopen: () => window.contents.reload(), often });
      return;
    }
    Logger.info('Rebuilding the workspace renderer after an unrequested stop', {
      reason,
      exitCode,
      attempt: this.#recentStops.length,
    });
    window.contents.reload();
  }
}
