import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { WindowInfo } from '../../lib/ipc/page-api.ts';
import type { AppWindow, Shell } from '../../shell/index.ts';
import { Logger } from '../system/logger.ts';
import type { BootstrapState } from './boot-state.ts';
import type { QuitController } from './quit.ts';
import type { WindowStateService } from './window-state-service.ts';

const DEFAULT_SIZE = { width: 1440, height: 900 };
const RENDERER_RECOVERY_WINDOW_MS = 60_000;
const RENDERER_RECOVERY_LIMIT = 3;
const SIGTERM_CODE = 15;

export interface MainWindowCollaborators {
  state: BootstrapState;
  shell: Pick<Shell, 'app' | 'windows'>;
  quit: Pick<QuitController, 'windowClosing'>;
  windowState: WindowStateService;
  bridge: string;
  windowInfo: Pick<WindowInfo, 'trafficLight' | 'buildEnvironment'>;
  isTrustedNavigation(url: string): boolean;
  openExternal(url: string): Promise<void>;
  /** The page stopped for good; `reopen` loads it again. `often`: reopening has not helped lately. */
  onPageLost(error: Error, page: { reopen(): void; often: boolean }): void;
}

/** The one window that shows the workspace. */
export class MainWindow {
  readonly #with: MainWindowCollaborators;
  #recentStops: number[] = [];

  constructor(collaborators: MainWindowCollaborators) {
    this.#with = collaborators;
  }

  async create(): Promise<AppWindow> {
    const { state, shell, quit, windowState, bridge, windowInfo } = this.#with;
    const { bounds, maximized } = await windowState.restore();
    const window = shell.windows.create({
      url: pathToFileURL(join(shell.app.paths.pages, 'index.html')).href,
      ...DEFAULT_SIZE, ...bounds, show: false, bridge,
      pageArguments: [
        `--tdl-traffic-light=${encodeURIComponent(JSON.stringify(windowInfo.trafficLight))}`,
        `--tdl-build-environment=${windowInfo.buildEnvironment}`,
      ],
    });
    state.mainWindow = window;
    if (maximized) window.maximize();
    windowState.track(window);
    window.onClose((event) => quit.windowClosing(event));
    window.onClosed(() => {
      if (state.mainWindow === window) state.mainWindow = null;
    });
    this.#guardNavigation(window);
    this.#watchPage(window);
    return window;
  }

  /** Shows the window, made anew if there is none, in front of the others. */
  async reveal(): Promise<void> {
    const { state } = this.#with;
    // While a failed start is being mended there is nothing to show yet.
    if (state.quitCleanupStarted || state.startupRecovery) return;
    const window = state.mainWindow && !state.mainWindow.isDestroyed() ? state.mainWindow : await this.create();
    if (window.isMinimized()) window.restore();
    window.show();
    window.focus();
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

  #watchPage(window: AppWindow): void {
    const { state, onPageLost } = this.#with;
    window.contents.onGone(({ reason, exitCode }) => {
      if (state.quitCleanupStarted) return;
      const orderly = reason === 'clean-exit' || (reason === 'killed' && exitCode === SIGTERM_CODE);
      if (orderly && (state.quitConfirmed || state.quitForUpdate || state.parkingForBackground || window.isDestroyed())) {
        Logger.dev('Workspace renderer was stopped; the app is not asking for recovery', { reason, exitCode });
        return;
      }
      const now = Date.now();
      this.#recentStops = [...this.#recentStops.filter((at) => now - at <= RENDERER_RECOVERY_WINDOW_MS), now];
      const often = this.#recentStops.length > RENDERER_RECOVERY_LIMIT;
      if (!orderly || often) {
        onPageLost(new Error(`Workspace renderer stopped: ${reason}`), { reopen: () => window.contents.reload(), often });
        return;
      }
      Logger.info('Rebuilding the workspace renderer after an unrequested stop', { reason, exitCode, attempt: this.#recentStops.length });
      window.contents.reload();
    });
  }
}
